import { useEffect, useState, type ComponentType } from 'react';

/**
 * A part of the page with a script of its own, which is fetched when it is drawn first, or before by `fetch`. React's
 * `lazy` leaves its place empty for 300 ms even when the script is there at once.
 */
export function drawnLater<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  let known: ComponentType<Props> | undefined;
  const fetch = async () => (known ??= await load());

  function DrawnLater(props: Props) {
    const [Part, setPart] = useState(() => known);
    useEffect(() => {
      if (Part) return;
      fetch().then(
        (part) => setPart(() => part),
        // Thrown while drawing: the page tells what happened.
        (error: unknown) =>
          setPart(() => {
            throw error;
          }),
      );
    }, [Part]);
    return Part && <Part {...props} />;
  }
  return Object.assign(DrawnLater, { fetch });
}
