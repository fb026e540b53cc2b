/*
 * Puts the page together: it is drawn only when both objects on window and a first snapshot are
 * there, and a loading card stands in until then. The language provider and PageFailure lie
 * outside that choice and surround either one.
 */
import { resolveAppLanguage } from '../../common/state.ts';
import { AppStateProvider, useDesktopAppState } from '../ui/app-state.tsx';
import { useNoKeysWhileComposing } from '../ui/composing-keys.ts';
import { I18nProvider } from '../ui/i18n.tsx';
import { useKeptFocus } from '../ui/use-kept-focus.ts';
import { PageFailure } from './page-failure.tsx';
import { LoadingCard } from './page-notices.tsx';
import { Page } from './page.tsx';
import { useDocumentSettings } from './use-document-settings.ts';

/** The root of every window's page. */
export function App() {
  const [snapshot, held] = useDesktopAppState();
  // Before the first snapshot no chosen language is known, so the browser's own decides.
  const language = snapshot?.language ?? resolveAppLanguage(navigator.language);
  const { corvelaneApp: app, legalApp: legal } = window;
  useDocumentSettings(snapshot, language);
  useNoKeysWhileComposing();
  useKeptFocus();

  return (
    <I18nProvider language={language}>
      <PageFailure>
        {app && legal && snapshot ? (
          <AppStateProvider held={held} app={app} legal={legal}>
            <Page />
          </AppStateProvider>
        ) : (
          <LoadingCard />
        )}
      </PageFailure>
    </I18nProvider>
  );
}
