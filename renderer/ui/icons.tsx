/*
 * Draws the interface's pictograms as inline SVG. `icon` takes a fixed drawing and returns a
 * component that hands its props to `Icon`, which sets the drawing in a box of 20 by 20 units with
 * the class `icon`. Most drawings say nothing of fill or stroke and take them from around; a few
 * set their own. The pin is a component by itself because its drawing depends on a prop, and the
 * logo goes without `Icon` because it has its own box and colours. The svg elements are hidden
 * from screen readers, so a control that shows nothing else needs a label.
 */
import type { ReactNode } from 'react';

interface IconProps {
  /**
   * With `undefined` spelled out, a caller can hand on a class it may not have, even under
   * `exactOptionalPropertyTypes`.
   */
  className?: string | undefined;
}

/** The frame of every pictogram. The control around it gives colour, size and the label. */
export function Icon({ className, children }: IconProps & { children: ReactNode }) {
  // `unfold-sign` gives `icon unfold-sign`; a missing or empty class gives plain `icon`, without a
  // trailing space or the word "undefined".
  return (
    <svg className={className ? `icon ${className}` : 'icon'} viewBox="0 0 20 20" aria-hidden="true">
      {children}
    </svg>
  );
}

/**
 * The drawing is made once, when the module loads, and shared by all places that show it. It
 * therefore can't depend on props: what changes with state has to be a component of its own, as
 * `PinIcon` is.
 */
const icon = (drawing: ReactNode) => (props: IconProps) => <Icon {...props}>{drawing}</Icon>;

export const PlusIcon = icon(<path d="M10 4.5v11M4.5 10h11" />);
export const RecentIcon = icon(<path d="M4 7.2A6.6 6.6 0 1 1 3.4 10M3.6 3.6v3.7h3.7M10 6.6V10l2.4 1.7" />);
export const CloseIcon = icon(<path d="m5.5 5.5 9 9m0-9-9 9" />);
/**
 * Each dot is a line .01 long, so what is seen of it is its caps: with butt caps the dots would
 * all but vanish. The width on the path outranks one inherited from the svg.
 */
export const MoreIcon = icon(<path d="M5 10h.01M10 10h.01M15 10h.01" strokeWidth="2.4" />);
/**
 * The lens is two half arcs, since one arc can't end where it begins. `Z` returns to (14, 9), and
 * the relative move from there gives (12.6, 12.6), on the rim, where the handle starts.
 */
export const SearchIcon = icon(<path d="M14 9a5 5 0 1 1-10 0 5 5 0 0 1 10 0Zm-1.4 3.6L16 16" />);
export const ArrowLeftIcon = icon(<path d="M16 10H4.5M9 5.2 4.2 10 9 14.8" />);
export const SwapIcon = icon(<path d="M4 7.2h11.5M12.6 4l3.2 3.2-3.2 3.2M16 13H4.5m2.9 3.2L4.2 13l3.2-3.2" />);
export const ChevronUpIcon = icon(<path d="m5.5 12.2 4.5-4.5 4.5 4.5" />);
export const StopSquareIcon = icon(
  <rect x="5.5" y="5.5" width="9" height="9" rx="2" fill="currentColor" stroke="none" />,
);
export const ChevronDownIcon = icon(<path d="m5.5 7.8 4.5 4.5 4.5-4.5" />);
/** Behind the words of a button that unfolds something below itself. Its name ends with the sign as it is written. */
export const UnfoldSign = () => (
  <>
    <span className="visually-hidden"> ⌄</span>
    <ChevronDownIcon className="unfold-sign" />
  </>
);
export const ChevronRightIcon = icon(<path d="m7.8 5.5 4.5 4.5-4.5 4.5" />);
export const CaseIcon = icon(
  <>
    <rect x="3" y="6.3" width="14" height="10" rx="1.8" />
    <path d="M7.3 6.3V5a1.5 1.5 0 0 1 1.5-1.5h2.4A1.5 1.5 0 0 1 12.7 5v1.3M3 10.7h14M10 10v1.6" />
  </>,
);
/**
 * The second link is the first turned half way round (10, 10): 9.3 and 10.7, like 6.3 and 13.7,
 * add up to 20. Change both together.
 */
export const ConnectionIcon = icon(
  <path d="m8.3 11.7 3.4-3.4M9.3 6.3l1.5-1.5a3.1 3.1 0 0 1 4.4 4.4l-1.5 1.5M10.7 13.7l-1.5 1.5a3.1 3.1 0 0 1-4.4-4.4l1.5-1.5" />,
);
/**
 * The same frame, from (3, 4) to (17, 16), stands in `TerminalIcon`, `SidebarToggleIcon` and
 * `PromptRailIcon`. Inner lines that meet it end on those edges, so they have to move with it.
 */
export const WorkbenchIcon = icon(
  <>
    <rect x="3" y="4" width="14" height="12" rx="2" />
    <path d="M3 7.7h14M8 7.7V16M5.2 5.9h.01M7.1 5.9h.01" />
  </>,
);
export const TerminalIcon = icon(
  <>
    <rect x="3" y="4" width="14" height="12" rx="2" />
    <path d="m6 7.8 2.2 2.2L6 12.2M10.3 12.5H14" />
  </>,
);
/**
 * The arrow is placed from the end of the divider: (8, 16) plus (5.4, -8) is (13.4, 8). A longer
 * divider would shift it.
 */
export const SidebarToggleIcon = icon(
  <>
    <rect x="3" y="4" width="14" height="12" rx="2" />
    <path d="M8 4v12m5.4-8-2 2 2 2" />
  </>,
);
/**
 * The corners end at the same points as in `MinimizeIcon`. Only the elbow differs: (3.5, 3.5)
 * here, (7, 7) there, which turns the corner inwards.
 */
export const MaximizeIcon = icon(
  <>
    <path d="M3.5 7V3.5H7M13 3.5h3.5V7M16.5 13v3.5H13M7 16.5H3.5V13" />
    <rect x="7.5" y="7.5" width="5" height="5" rx="1" />
  </>,
);
export const MinimizeIcon = icon(
  <>
    <path d="M7 3.5V7H3.5M16.5 7H13V3.5M13 16.5V13h3.5M3.5 13H7v3.5" />
    <rect x="8.8" y="8.8" width="2.4" height="2.4" rx=".6" />
  </>,
);
export const ArrowUpIcon = icon(<path d="M10 15.8V4.6M5.2 9.3 10 4.5l4.8 4.8" />);
export const FolderIcon = icon(
  <path d="M3 6a1.6 1.6 0 0 1 1.6-1.6h2.9a1.6 1.6 0 0 1 1.2.5l1.2 1.4h5.5A1.6 1.6 0 0 1 17 7.9v6.1a1.6 1.6 0 0 1-1.6 1.6H4.6A1.6 1.6 0 0 1 3 14Z" />,
);
export const FileIcon = icon(
  <>
    <path d="M5.7 3h5.6L15.3 7v8.4a1.6 1.6 0 0 1-1.6 1.6h-8a1.6 1.6 0 0 1-1.6-1.6V4.6A1.6 1.6 0 0 1 5.7 3Z" />
    <path d="M11.3 3v4h4M7 10.6h5.4M7 13.4h5.4" />
  </>,
);
export const ResultIcon = icon(
  <>
    <path d="M5.7 3h5.6L15.3 7v8.4a1.6 1.6 0 0 1-1.6 1.6h-8a1.6 1.6 0 0 1-1.6-1.6V4.6A1.6 1.6 0 0 1 5.7 3Z" />
    <path d="M11.3 3v4h4M7 11.7l1.9 1.9 3.4-3.9" />
  </>,
);
/**
 * The rear sheet is an open path from (13, 7) to (7, 13), where it meets the front one. A whole
 * rectangle would show through, as the front sheet has no fill of its own.
 */
export const CopyIcon = icon(
  <>
    <rect x="7" y="7" width="9.5" height="9.5" rx="1.8" />
    <path d="M13 7V5.3a1.8 1.8 0 0 0-1.8-1.8H5.3a1.8 1.8 0 0 0-1.8 1.8v5.9A1.8 1.8 0 0 0 5.3 13H7" />
  </>,
);
export const ArchiveIcon = icon(
  <>
    <rect x="3" y="4" width="14" height="3.6" rx="1" />
    <path d="M4.3 7.6v6.8A1.6 1.6 0 0 0 5.9 16h8.2a1.6 1.6 0 0 0 1.6-1.6V7.6M8 10.6h4" />
  </>,
);
/**
 * The box of `ArchiveIcon` with its lid open in the middle, so that the arrow, rising from 12.6 to
 * 3.8, crosses no line.
 */
export const RestoreIcon = icon(
  <path d="M6.2 7.6H4a1 1 0 0 1-1-1V5a1 1 0 0 1 1-1h1.4M13.8 7.6H16a1 1 0 0 0 1-1V5a1 1 0 0 0-1-1h-1.4M4.3 7.6v6.8A1.6 1.6 0 0 0 5.9 16h8.2a1.6 1.6 0 0 0 1.6-1.6V7.6M10 12.6V3.8M7.5 6.3 10 3.8l2.5 2.5" />,
);
export const SparkIcon = icon(
  <path
    fill="currentColor"
    stroke="none"
    d="M8.6 3.4c.7 4.1 2 5.4 6.1 6.1-4.1.7-5.4 2-6.1 6.1-.7-4.1-2-5.4-6.1-6.1 4.1-.7 5.4-2 6.1-6.1ZM15.2 12.4c.3 1.7.9 2.3 2.6 2.6-1.7.3-2.3.9-2.6 2.6-.3-1.7-.9-2.3-2.6-2.6 1.7-.3 2.3-.9 2.6-2.6Z"
  />,
);
/**
 * The outline is mirrored around (10, 10), the centre of the circle: 8.37 pairs with 11.63 and 4.2
 * with 15.8, each adding up to 20. A point moved alone makes the wheel lopsided.
 */
export const SettingsIcon = icon(
  <>
    <path d="M8.37 4.75L8.8 3L11.2 3L11.63 4.75L12.57 5.14L14.1 4.2L15.8 5.9L14.86 7.43L15.25 8.37L17 8.8L17 11.2L15.25 11.63L14.86 12.57L15.8 14.1L14.1 15.8L12.57 14.86L11.63 15.25L11.2 17L8.8 17L8.37 15.25L7.43 14.86L5.9 15.8L4.2 14.1L5.14 12.57L4.75 11.63L3 11.2L3 8.8L4.75 8.37L5.14 7.43L4.2 5.9L5.9 4.2L7.43 5.14Z" />
    <circle cx="10" cy="10" r="2.3" />
  </>,
);
export const ModelIcon = icon(
  <>
    <path d="m10 2.9 6.2 3.5v7.2L10 17.1l-6.2-3.5V6.4Z" />
    <path d="M3.8 6.4 10 9.9l6.2-3.5M10 9.9v7.2" />
  </>,
);
export const ReasoningIcon = icon(
  <>
    <path d="M12.6 8.9c1.2-.5 1.9-1.5 1.9-2.7a3.9 3.9 0 0 0-7.6-1.1c-.7 2.2.6 4 2.6 4 1.5 0 2.5-.9 2.5-2.1S11 5.2 10.1 5.5" />
    <path d="M6.8 13h6.4M8.2 16.2h3.6" />
  </>,
);
export const StatusIcon = icon(
  <>
    <circle cx="10" cy="10" r="6.8" />
    <path d="m7.2 10.3 2 2 3.7-4.2" />
  </>,
);
export const ReviewIcon = icon(
  <>
    <path d="M16 8.2V5.1a1.6 1.6 0 0 0-1.6-1.6H5.1a1.6 1.6 0 0 0-1.6 1.6v9.8a1.6 1.6 0 0 0 1.6 1.6h3.4M6.5 7h6.4M6.5 10h2" />
    <circle cx="12.4" cy="12.4" r="2.9" />
    <path d="m14.6 14.6 2.2 2.2" />
  </>,
);
export const SkillIcon = icon(<path d="m10 2.9 6.2 3.5v7.2L10 17.1l-6.2-3.5V6.4ZM10 2.9v14.2" />);
export const ExtensionIcon = icon(
  <>
    <circle cx="6.7" cy="6.2" r="2.5" />
    <circle cx="13.3" cy="6.2" r="2.5" />
    <path d="M6.7 8.7c0 2 1.3 2.9 3.3 2.9s3.3-.9 3.3-2.9M10 11.6V17" />
  </>,
);
export const RefreshIcon = icon(<path d="M16.3 10a6.3 6.3 0 1 1-1.9-4.5l1.9 1.8M16.5 3.6v3.7h-3.7" />);
export const WorktreeIcon = icon(<path d="M5 15 15 5M10.3 5H15v4.7M9.7 15H5v-4.7" />);
/**
 * The lines start and end on the rims of the circles: 4.9 + 1.9 is 6.8 above, and 15.1 - 1.9 is
 * 13.2, where the stem from 10.2 ends.
 */
export const ForkIcon = icon(
  <>
    <circle cx="6" cy="4.9" r="1.9" />
    <circle cx="14" cy="4.9" r="1.9" />
    <circle cx="10" cy="15.1" r="1.9" />
    <path d="M6 6.8v1a2.4 2.4 0 0 0 2.4 2.4h3.2A2.4 2.4 0 0 0 14 7.8v-1M10 10.2v3" />
  </>,
);
export const PromptRailIcon = icon(
  <>
    <rect x="3" y="4" width="14" height="12" rx="2" />
    <path d="M11.6 4v12M14 7.3h.7M14 10h.7M14 12.7h.7" />
  </>,
);
export const DiffIcon = icon(
  <>
    <rect x="3.5" y="3.5" width="13" height="13" rx="2" />
    <path d="M6.7 7.2h6.6M6.7 10h4M6.7 12.8h5.4" />
  </>,
);

/** The head is filled while the thing it stands for is pinned. */
export function PinIcon({ filled = false }: { filled?: boolean }) {
  // Only the fill of the head changes, so the pin keeps its outline and size. `none` is written
  // out because a path without a fill would take the inherited one, which is black by default.
  return (
    <Icon>
      <path d="M7.1 3.5h5.8l-.8 4.7 2.5 2.5v1.3H5.4v-1.3l2.5-2.5Z" fill={filled ? 'currentColor' : 'none'} />
      <path d="M10 12v5" />
    </Icon>
  );
}

/** The product's mark. Its colours are its own and follow no theme. */
export function CorvelaneLogoMark() {
  // Half of the 2 wide stroke lies outside the rectangle. Starting at 1 with a width of 62, it
  // reaches exactly from 0 to 64 and isn't clipped.
  return (
    <svg className="logo" viewBox="0 0 64 64" aria-hidden="true">
      <rect x="1" y="1" width="62" height="62" rx="17" fill="#f7f2e8" stroke="#e2d8c5" strokeWidth="2" />
      <path
        fill="#1c1a17"
        d="M47.5 26h-2.3c-1.8-5.2-5.7-8.2-10.6-8.2-6.7 0-10.6 5.3-10.6 14.1 0 9 4.2 14.5 11.2 14.5 4.7 0 8.6-2.7 10.8-7.6l2.4 1.1c-2.7 6.6-8 10.3-15 10.3-10.3 0-17.7-7.5-17.7-17.9 0-10.5 7.5-18.3 17.7-18.3 4 0 7.3 1.1 9.9 3.2l1.9-2.6h2.3Z"
      />
    </svg>
  );
}
