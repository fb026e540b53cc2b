/** A store was changed by someone else since it was read. */
export class StoreConflictError extends Error {
  constructor(
    message = 'These settings were changed elsewhere in the meantime. Load them again and repeat the change.',
  ) {
    super(message);
    this.name = 'StoreConflictError';
  }
}
