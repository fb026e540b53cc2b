import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { LegalApp } from '../../common/requests/case.ts';

declare global {
  interface Window {
    /** Both are missing where the page runs without the application around it. */
    readonly corvelaneApp?: CorvelaneApp;
    readonly legalApp?: LegalApp;
  }
}
