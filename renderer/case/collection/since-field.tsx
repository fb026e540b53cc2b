import { useLabels } from '../../ui/i18n.tsx';

interface SinceFieldProps {
  /** Since when what: for those who don't see the row it stands in. */
  label: string;
  value: string;
  onChange: (value: string) => void;
}

/** The day from which on a list shows something. */
export function SinceField({ label, value, onChange }: SinceFieldProps) {
  const { l } = useLabels();
  return (
    <input
      type="date"
      className={value ? 'field is-quiet since-field' : 'field is-quiet since-field is-empty'}
      aria-label={label}
      title={label}
      data-name={l('起始日期', 'Since')}
      value={value}
      onChange={({ target }) => onChange(target.value)}
    />
  );
}
