import { useI18n } from '../ui/i18n.tsx';

/** Why nothing was saved, where the lawyer looks: the view behind the dialog can't be seen. */
export function DialogError({ message }: { message: string }) {
  const { t } = useI18n();
  return (
    message && (
      <p className="banner tone-error" role="alert">
        {t(message)}
      </p>
    )
  );
}
