import { useState, type ReactNode } from 'react';

interface DisclosureProps {
  summary: ReactNode;
  open?: boolean;
  /** Asked for when the section is first opened: a case has hundreds of them, and most stay closed. */
  children: () => ReactNode;
}

export function Disclosure({ summary, open = false, children }: DisclosureProps) {
  const [isDrawn, setDrawn] = useState(open);
  return (
    <details
      className="disclosure"
      open={open}
      onToggle={(event) => {
        if (event.currentTarget.open) setDrawn(true);
      }}
    >
      <summary>{summary}</summary>
      {isDrawn && children()}
    </details>
  );
}
