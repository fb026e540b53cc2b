import { useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';

const GAP = 8;
const LONGEST_TEXT = 120;
/** Of a file, as most systems have it. */
const LONGEST_NAME = 255;

interface ShownTooltip {
  element: HTMLElement;
  text: string;
}

/**
 * One layer for the whole page: it names every button under the pointer or the keyboard's focus, and tells the whole of a
 * name that has no room.
 */
export function ButtonTooltips() {
  const id = useId();
  const box = useRef<HTMLDivElement>(null);
  const [shown, setShown] = useState<ShownTooltip>();

  useEffect(() => watchButtons(setShown, box), []);

  useLayoutEffect(() => {
    const tooltip = box.current;
    if (!shown || !tooltip) return;
    const { left, top } = placeBeside(shown.element.getBoundingClientRect(), tooltip.getBoundingClientRect());
    Object.assign(tooltip.style, { left: `${left}px`, top: `${top}px`, visibility: 'visible' });
    // The whole of a cut name is known to a screen reader.
    return ownName(shown.element) ? describeBy(shown.element, id) : undefined;
  }, [shown, id]);

  if (!shown) return null;
  return createPortal(
    // The key gives every button a fresh element, invisible until it has been measured.
    <div key={shown.text} ref={box} id={id} className="tooltip is-placed" role="tooltip">
      {shown.text}
    </div>,
    document.body,
  );
}

function watchButtons(
  setShown: (tooltip: ShownTooltip | undefined) => void,
  box: { readonly current: HTMLElement | null },
): () => void {
  let target: HTMLElement | undefined;
  let showTimer: ReturnType<typeof setTimeout> | undefined;
  let hideTimer: ReturnType<typeof setTimeout> | undefined;
  let escaped = false;
  let pressed: HTMLElement | undefined;
  let pressedAt: { x: number; y: number } | undefined;

  const clear = () => {
    clearTimeout(showTimer);
    clearTimeout(hideTimer);
    target = undefined;
    setShown(undefined);
  };

  const prepare = (element: HTMLElement, delay: number) => {
    clearTimeout(hideTimer);
    if (element === target) return;
    clear();
    if (!tooltipText(element)) return;
    target = element;
    showTimer = setTimeout(() => {
      // What brought the focus back, such as a choice in its menu, may have changed its name.
      const text = tooltipText(element);
      if (text && isOnScreen(element)) setShown({ element, text });
    }, delay);
  };

  const hideSoon = () => {
    clearTimeout(hideTimer);
    hideTimer = setTimeout(clear, 180);
  };

  // By its box, for the tooltip lets the pointer through. That of a cut name lies over the next name of its list.
  const isOverTooltip = ({ clientX: x, clientY: y }: PointerEvent) => {
    const area = target && ownName(target) ? box.current?.getBoundingClientRect() : undefined;
    return Boolean(area && x >= area.left && x <= area.right && y >= area.top && y <= area.bottom);
  };

  const events = new AbortController();
  const on = <Name extends keyof WindowEventMap>(name: Name, listener: (event: WindowEventMap[Name]) => void) =>
    window.addEventListener(name, listener, { capture: true, signal: events.signal });

  // What a press brings under the pointer is named once the pointer moves: until then nobody has turned to it.
  const isAtRest = ({ clientX: x, clientY: y }: PointerEvent) => x === pressedAt?.x && y === pressedAt.y;

  on('pointerover', (event) => {
    if (event.pointerType === 'touch' || event.buttons || isAtRest(event)) return;
    if (isOverTooltip(event)) {
      clearTimeout(hideTimer);
      return;
    }
    const element = elementToName(event.target);
    if (element) prepare(element, 400);
    else hideSoon();
  });
  on('pointerout', (event) => {
    if (!(event.relatedTarget instanceof Node && target?.contains(event.relatedTarget))) hideSoon();
  });
  on('pointermove', (event) => {
    if (event.pointerType === 'touch' || event.buttons || isAtRest(event)) return;
    const arrived = pressedAt && elementToName(event.target);
    pressedAt = undefined;
    if (arrived && arrived !== pressed) prepare(arrived, 400);
    if (!target) return;
    if (!isOnScreen(target)) clear();
    else if (isOverTooltip(event) || elementToName(event.target) === target) clearTimeout(hideTimer);
    else hideSoon();
  });
  on('pointerdown', (event) => {
    escaped = false;
    pressed = elementToName(event.target);
    pressedAt = { x: event.clientX, y: event.clientY };
    clear();
  });
  on('focusin', (event) => {
    const button = escaped ? undefined : elementToName(event.target);
    // A dialog that opens puts the focus somewhere; nobody has asked what the button is.
    const dialog = button?.closest('[aria-modal="true"]');
    const hasJustOpened = dialog && !dialog.contains(event.relatedTarget as Node | null);
    if (button?.matches(':focus-visible') && !hasJustOpened) prepare(button, 0);
  });
  on('focusout', clear);
  on('keydown', ({ key }) => {
    escaped = key === 'Escape';
    if (escaped || key === 'Enter' || key === ' ') clear();
  });
  on('scroll', clear);
  on('resize', clear);
  // In the capture phase a window also hears of elements that lose the focus.
  on('blur', (event) => {
    if (event.target === window) clear();
  });

  return () => {
    events.abort();
    clearTimeout(showTimer);
    clearTimeout(hideTimer);
  };
}

function elementToName(target: EventTarget | null): HTMLElement | undefined {
  if (!(target instanceof Element)) return undefined;
  const element = target.closest('button') ?? target.closest<HTMLElement>('.one-line');
  if (!element) return undefined;
  if (target.closest('[title]')?.getAttribute('title')?.trim()) return undefined;
  if (element.closest('.shortcut-tooltip-wrap, [role="menu"], [data-no-tooltip]:is(button)')) return undefined;
  const opensMenu = ['menu', 'true'].includes(element.getAttribute('aria-haspopup') ?? '');
  return opensMenu && element.getAttribute('aria-expanded') === 'true' ? undefined : element;
}

function tooltipText(element: HTMLElement): string | undefined {
  const name = ownName(element);
  const text = name || cutName(element);
  return text && text.length <= (name ? LONGEST_TEXT : LONGEST_NAME) ? text.replace(/\s+/g, ' ').trim() : undefined;
}

/** Nothing for a button whose name can be read on it: signs alone are no name. */
function ownName(element: HTMLElement): string | null | undefined {
  const isNamed = /[\p{L}\d]/u.test(element.innerText);
  return element.dataset['tooltip'] || (isNamed ? '' : element.getAttribute('aria-label'));
}

function cutName(element: HTMLElement): string | undefined {
  const lines = [element, ...element.querySelectorAll<HTMLElement>('.one-line')];
  return lines.find((line) => line.matches('.one-line') && line.scrollWidth > line.clientWidth)?.innerText;
}

function isOnScreen(element: Element): boolean {
  return element.isConnected && element.getClientRects().length > 0;
}

function placeBeside(button: DOMRect, tooltip: DOMRect): { left: number; top: number } {
  const centred = button.left + (button.width - tooltip.width) / 2;
  const below = button.bottom + GAP;
  const fitsBelow = below + tooltip.height <= innerHeight - GAP;
  return {
    left: Math.max(GAP, Math.min(centred, innerWidth - tooltip.width - GAP)),
    top: fitsBelow ? below : Math.max(GAP, button.top - tooltip.height - GAP),
  };
}

/** Adds the tooltip to what describes the button, and takes only that away again. */
function describeBy(button: HTMLElement, id: string): () => void {
  const others = () => (button.getAttribute('aria-describedby') ?? '').split(/\s+/).filter((one) => one && one !== id);
  button.setAttribute('aria-describedby', [...others(), id].join(' '));
  return () => {
    const left = others();
    if (left.length) button.setAttribute('aria-describedby', left.join(' '));
    else button.removeAttribute('aria-describedby');
  };
}
