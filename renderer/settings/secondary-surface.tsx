import { ArrowLeftIcon } from '../ui/icons.tsx';
import { useEffect, useLayoutEffect, useRef, type CSSProperties, type ReactNode } from 'react';
import { useI18n } from '../ui/i18n.tsx';
import { clampPanelWidth, PanelResizeHandle, usePanelWidth, useWindowWidth } from '../ui/panel-resize.tsx';

const navigation = { initial: 244, min: 180, max: 440 };
/** What the content keeps, unless the navigation is already at its narrowest. */
const CONTENT_MIN = 400;

interface SecondarySurfaceProps<Id extends string> {
  title: string;
  onBack: () => void;
  navItems?: readonly { id: Id; label: string }[];
  activeNavId?: Id;
  onSelectNav?: (id: Id) => void;
  /** Between the title and the list. */
  sidebarHeader?: ReactNode;
  children: ReactNode;
}

/** The frame of the settings and the views like them: a list on the left, a page that scrolls on the right. */
export function SecondarySurface<Id extends string>(props: SecondarySurfaceProps<Id>) {
  const { title, onBack, navItems = [], activeNavId, onSelectNav, sidebarHeader, children } = props;
  const { t } = useI18n();
  const content = useRef<HTMLElement>(null);
  const { initial, min } = navigation;
  const max = Math.max(min, Math.min(navigation.max, useWindowWidth() - CONTENT_MIN));
  const { preferred, resize, commit } = usePanelWidth('secondary', initial, min, navigation.max);
  const width = clampPanelWidth(preferred, min, max);

  // Before the effects that bring a search target into view, or they would be undone.
  useLayoutEffect(() => {
    content.current?.scrollTo(0, 0);
  }, [activeNavId, title]);

  // The button that led here is gone, and the focus with it.
  useEffect(() => content.current?.focus({ preventScroll: true }), [title]);

  return (
    <div className="settings" style={{ '--settings-nav-width': `${width}px` } as CSSProperties}>
      <aside className="settings-nav">
        <header>
          <button
            type="button"
            className="button is-quiet is-icon"
            aria-label={t('Back to app')}
            title={t('Back to app')}
            onClick={onBack}
          >
            <ArrowLeftIcon />
          </button>
          <strong>{title}</strong>
        </header>
        {sidebarHeader}
        {navItems.length > 0 && (
          <nav aria-label={t('{title} sections', { title })}>
            {navItems.map(({ id, label }) => (
              <button
                key={id}
                type="button"
                className="row"
                aria-current={id === activeNavId ? 'page' : undefined}
                onClick={() => onSelectNav?.(id)}
              >
                {label}
              </button>
            ))}
          </nav>
        )}
        <PanelResizeHandle
          label={t('Resize settings navigation')}
          edge="right"
          width={width}
          preferredWidth={preferred}
          min={min}
          max={max}
          defaultWidth={initial}
          onResize={resize}
          onCommit={commit}
        />
      </aside>
      <main className="settings-content" ref={content} tabIndex={-1} aria-label={title}>
        <div className="settings-page">{children}</div>
      </main>
    </div>
  );
}
