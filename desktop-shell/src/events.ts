/** Listeners by event name. `on` answers the function that removes the listener again. */
export interface Events<Map extends { [Name in keyof Map]: unknown[] }> {
  on: <Name extends keyof Map>(name: Name, listener: (...args: Map[Name]) => void) => () => void;
  emit: <Name extends keyof Map>(name: Name, ...args: Map[Name]) => void;
}

export function createEvents<Map extends { [Name in keyof Map]: unknown[] }>(): Events<Map> {
  const listeners: { [Name in keyof Map]?: Set<(...args: Map[Name]) => void> } = {};
  return {
    on(name, listener) {
      const own: typeof listener = (...args) => listener(...args);
      (listeners[name] ??= new Set()).add(own);
      return () => void listeners[name]?.delete(own);
    },
    emit(name, ...args) {
      for (const listener of [...(listeners[name] ?? [])]) listener(...args);
    },
  };
}

/** An event that its listeners can hold up; answers whether none did. */
export function passes(notify: (event: { preventDefault(): void }) => void): boolean {
  let held = false;
  notify({ preventDefault: () => void (held = true) });
  return !held;
}
