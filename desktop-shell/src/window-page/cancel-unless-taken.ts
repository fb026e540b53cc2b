/**
 * Cancels what the browser would do with an event that the page left alone. The question is asked as late as possible:
 * by the last listener of all, or when a listener keeps the event from travelling on. What `unwanted` answers, if it is
 * something to do instead, is done afterwards, unless the page has taken the event after all.
 */
export function cancelUnlessTaken<Name extends keyof WindowEventMap>(
  frame: Window,
  name: Name,
  unwanted: (event: WindowEventMap[Name]) => boolean | (() => void),
) {
  frame.addEventListener(
    name,
    (event) => {
      let takenByPage = false;
      let settled = false;
      const settle = () => {
        frame.removeEventListener(name, settle);
        const instead = !settled && !takenByPage && unwanted(event);
        settled = true;
        if (!instead) return;
        Event.prototype.preventDefault.call(event);
        if (instead !== true) setTimeout(() => takenByPage || instead());
      };
      event.preventDefault = () => {
        takenByPage = true;
        Event.prototype.preventDefault.call(event);
      };
      for (const method of ['stopPropagation', 'stopImmediatePropagation'] as const) {
        event[method] = () => {
          Event.prototype[method].call(event);
          settle();
        };
      }
      frame.addEventListener(name, settle);
    },
    { capture: true },
  );
}
