/*
 * Offers the versions of one case file in a select and hands the id of the chosen one to its
 * owner, which holds the choice.
 */
import type { CaseFile, FileVersion } from '../../../common/case.ts';
import { useI18n } from '../../ui/i18n.tsx';

interface VersionChoiceProps {
  file: CaseFile;
  version: FileVersion;
  onChoose: (versionId: string) => void;
}

export function VersionChoice({ file, version, onChoose }: VersionChoiceProps) {
  const { t } = useI18n();
  // The number is the place in the list, from 1, and unset marks drop out: a reviewed second
  // version reads "Version 2 · Reviewed".
  const nameOf = ({ conflict, reviewedAt }: FileVersion, index: number) =>
    [`${t('Version')} ${index + 1}`, conflict && t('Conflict candidate'), reviewedAt && t('Reviewed')]
      .filter(Boolean)
      .join(' · ');
  return (
    <select
      className="field is-quiet"
      aria-label={t('Result version')}
      value={version.id}
      onChange={(event) => onChoose(event.target.value)}
    >
      {file.versions.map((one, index) => (
        <option key={one.id} value={one.id}>
          {nameOf(one, index)}
        </option>
      ))}
    </select>
  );
}
