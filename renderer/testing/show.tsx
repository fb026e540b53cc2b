import { StrictMode, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished } from 'vitest';
import { page } from 'vitest/browser';
import type { AppLanguage } from '../../common/state.ts';
import { App } from '../shell/app.tsx';
import '../styles/index.css';
import { AppStateProvider, useDesktopAppState } from '../ui/app-state.tsx';
import { I18nProvider } from '../ui/i18n.tsx';
import { installFakeBridges, type FakeBridgeOptions, type FakeBridges } from './fake-bridges.ts';

/** Draws a component in the page until the test ends. What it returns draws the next version of it. */
export function show(element: ReactNode, language: AppLanguage = 'en'): (next: ReactNode) => void {
  const place = document.createElement('div');
  // As in the application, for the style sheets; in an element of its own, so that no test meets another's leftovers.
  place.id = 'root';
  document.body.append(place);
  const root = createRoot(place);
  const draw = (next: ReactNode) =>
    flushSync(() =>
      root.render(
        <StrictMode>
          <I18nProvider language={language}>{next}</I18nProvider>
        </StrictMode>,
      ),
    );
  draw(element);
  onTestFinished(() => {
    root.unmount();
    place.remove();
  });
  return draw;
}

/** One view over fake bridges, with the state and the requests that the page gives it. */
export function showPane(element: ReactNode, options: FakeBridgeOptions = {}): FakeBridges {
  const bridges = installFakeBridges(options);
  onTestFinished(bridges.dispose);
  show(<WithState>{element}</WithState>, bridges.getState().language);
  return bridges;
}

function WithState({ children }: { children: ReactNode }) {
  const [snapshot, held] = useDesktopAppState();
  const { corvelaneApp, legalApp } = window;
  if (!snapshot || !corvelaneApp || !legalApp) return null;
  return (
    <AppStateProvider held={held} app={corvelaneApp} legal={legalApp}>
      {children}
    </AppStateProvider>
  );
}

interface PageOptions extends FakeBridgeOptions {
  width?: number;
  height?: number;
}

/** The whole page over fake bridges, once it shows its first state. */
export async function showPage({ width = 1480, height = 980, ...options }: PageOptions = {}): Promise<FakeBridges> {
  localStorage.clear();
  sessionStorage.clear();
  await page.viewport(width, height);
  const bridges = installFakeBridges(options);
  onTestFinished(bridges.dispose);
  show(<App />);
  await expect.poll(() => document.querySelector('.shell, .settings')).not.toBeNull();
  return bridges;
}
