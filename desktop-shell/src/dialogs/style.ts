/** What the dialogs need beyond the style sheets of the application. */
export const dialogStyle = `
html, body {
  background: transparent;
}

/* Without a page to lie over, the dialog is the window. */
.is-own-window .scrim {
  padding: 0;
  background: var(--surface);
}

.is-own-window .dialog {
  width: 100%;
  height: 100%;
  border-radius: 0;
  box-shadow: none;

  & > .dialog-actions {
    margin-top: auto;
  }
}

.dialog-text {
  white-space: pre-wrap;
  overflow-wrap: anywhere;
}

.file-dialog {
  height: min(620px, 100%); /* the same for every folder: nothing jumps */
  overflow: hidden;
}

.file-dialog-bar {
  display: flex;
  gap: var(--space-8);
}

.file-dialog-path {
  position: relative;
  flex: 1;
  min-width: 0;

  & > .field {
    width: 100%;
  }

  & > .menu {
    position: absolute;
    inset: calc(100% + var(--space-4)) 0 auto;
    max-height: 280px; /* ten entries */
  }
}

.file-dialog-bar > [type="search"] {
  width: 160px;
}

.file-dialog-body {
  display: flex;
  flex: 1;
  gap: var(--space-12);
  min-height: 0;
}

.file-dialog-places {
  flex: none;
  width: 156px;
  overflow-y: auto;
}

.file-dialog-list {
  flex: 1;
  min-width: 0;
  padding: var(--space-4);
  overflow-y: auto;
  border: 1px solid var(--line);
  border-radius: var(--radius);

  & > .row {
    content-visibility: auto;
    contain-intrinsic-height: var(--row);

    &:hover {
      background: var(--hover);
    }

    &[aria-selected="true"],
    &.is-active {
      background: var(--selection-bg);
    }

    &[aria-disabled="true"] {
      color: var(--muted-subtle);
    }
  }

  &:focus-visible {
    border-color: var(--accent);
    outline: 0;
    box-shadow: 0 0 0 3px var(--focus-ring);
  }
}

.file-dialog-date {
  width: 88px;
  text-align: right;
}

.file-dialog-name {
  display: flex;
  align-items: center;
  gap: var(--space-12);
  color: var(--muted-strong);

  & > .field {
    flex: 1;
  }
}

@media (max-width: 640px) {
  .file-dialog-places,
  .file-dialog-date {
    display: none;
  }
}
`;
