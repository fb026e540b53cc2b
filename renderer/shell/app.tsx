import { resolveAppLanguage } from '../../common/state.ts';
import { I18nProvider } from '../ui/i18n.tsx';
import { useDesktopAppState } from './app-state.ts';
import { PageFailure } from './page-failure.tsx';
import { LoadingCard } from './page-notices.tsx';
import { Page } from './page.tsx';
import { useDocumentSettings } from './use-document-settings.ts';

/** The root of every window's page. */
export function App() {
  const [snapshot, setSnapshot, transcript] = useDesktopAppState();
  const language = snapshot?.language ?? resolveAppLanguage(navigator.language);
  const api = window.corvelaneApp;
  useDocumentSettings(snapshot, language);

  return (
    <I18nProvider language={language}>
      <PageFailure>
        {api && snapshot ? (
          <Page api={api} snapshot={snapshot} setSnapshot={setSnapshot} heldTranscript={transcript} />
        ) : (
          <LoadingCard />
        )}
      </PageFailure>
    </I18nProvider>
  );
}
