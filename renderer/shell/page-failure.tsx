import { Component, type ReactNode } from 'react';
import { I18nContext } from '../ui/i18n.tsx';

/** A fault in the page's own code would leave an empty window. The state is safe in the main process: load it anew. */
export class PageFailure extends Component<{ children: ReactNode }, { error?: Error }> {
  static override contextType = I18nContext;
  declare context: React.ContextType<typeof I18nContext>;
  override state: { error?: Error } = {};

  static getDerivedStateFromError(error: unknown) {
    return { error: error instanceof Error ? error : new Error(String(error)) };
  }

  override render() {
    const { error } = this.state;
    if (!error) return this.props.children;
    return (
      <main className="page-loading" role="alert">
        <h1>Corvelane</h1>
        <p>{error.message}</p>
        <button type="button" className="button is-primary" onClick={() => location.reload()}>
          {this.context.t('Reload')}
        </button>
      </main>
    );
  }
}
