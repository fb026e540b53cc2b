/*
 * Renders the notification settings as two groups: what macOS currently permits, and which in-app
 * alerts the user wants. The permission status arrives through props and selects both the texts
 * and the button on offer, while the alert preferences are read straight from the app state.
 * Neither half keeps local state: a click or a tick goes out through a callback, and the screen
 * changes once new props or new state come back. The two halves don't affect each other here, so
 * the alert checkboxes stay editable even while the permission is denied.
 */
import { useId } from 'react';
import type { NotificationPermissionStatus } from '../../common/services.ts';
import type { NotificationPreferences } from '../../common/state.ts';
import { useAppState } from '../ui/app-state.tsx';
import { useI18n, type Translate } from '../ui/i18n.tsx';
import type { SettingHandlers } from './setting-handlers.ts';
import { SettingsGroup, SettingsRow } from './settings-group.tsx';

/**
 * Permission state and its two actions are passed in, whereas the preferences themselves are not:
 * the component reads those from the app state and uses the props just to write them.
 */
interface SettingsNotificationsSectionProps extends Pick<SettingHandlers, 'onSetPreferences'> {
  notificationPermissionStatus: NotificationPermissionStatus;
  /**
   * While true, the permission button is disabled, whichever of its two actions it currently
   * carries.
   */
  notificationPermissionPending: boolean;
  onRequestNotificationPermission: () => void;
  onOpenSystemNotificationSettings: () => void;
}

/**
 * The Record type makes the compiler demand a label and a description for each status. The English
 * strings double as the keys handed to `t`, so rewording one here also changes the key that is
 * looked up.
 */
const permissionTexts: Readonly<Record<NotificationPermissionStatus, { label: string; description: string }>> = {
  granted: {
    label: 'Enabled',
    description: 'macOS lets Corvelane show notifications.',
  },
  denied: {
    label: 'Turned off',
    description:
      'macOS notifications are turned off for Corvelane. Enable them in System Settings to receive background completion alerts.',
  },
  default: {
    label: 'Not enabled yet',
    description: 'Corvelane has not asked macOS for desktop notification access yet.',
  },
  unsupported: {
    label: 'Unavailable',
    description: 'Desktop notifications are unavailable on this system.',
  },
  unknown: {
    label: 'Checking…',
    description: 'Checking whether macOS notifications are available for Corvelane.',
  },
};

/**
 * Falls back to the "Checking…" texts when a status at run time is not in the table. The type
 * rules that out, but without the fallback such a value would make the `.label` access throw
 * during rendering.
 */
const textsFor = (status: NotificationPermissionStatus) => permissionTexts[status] ?? permissionTexts.unknown;

function labelForPermissionStatus(status: NotificationPermissionStatus, t: Translate): string {
  return t(textsFor(status).label);
}

function descriptionForPermissionStatus(status: NotificationPermissionStatus, t: Translate): string {
  return t(textsFor(status).description);
}

/**
 * The array order is the order of the checkboxes. `preference` does three jobs: it is the React
 * key, the suffix of the input id, and the field of the notification preferences that is read and
 * written.
 */
const alerts: readonly { preference: keyof NotificationPreferences; title: string; description: string }[] = [
  {
    preference: 'backgroundCompletion',
    title: 'Background completion',
    description: 'Notify when an answer is ready in a conversation you are not viewing.',
  },
  {
    preference: 'backgroundFailure',
    title: 'Background failures',
    description: 'Notify when a conversation you are not viewing fails.',
  },
  {
    preference: 'attentionNeeded',
    title: 'Needs input or approval',
    description: 'Notify when input is needed to continue.',
  },
];

/**
 * The button row appears for `default` and `denied` only, as the other statuses leave nothing to
 * press. With `default` the button asks for permission; with `denied` it opens System Settings. A
 * change to a checkbox sends just its own field, for example `{ backgroundFailure: false }`, so
 * the handler has to merge it with the others.
 */
export function SettingsNotificationsSection(props: SettingsNotificationsSectionProps) {
  const { notificationPermissionStatus: status } = props;
  const notificationPreferences = useAppState((state) => state.notificationPreferences);
  const { t } = useI18n();
  // Prefix for the input ids, which keeps them unique if the section is mounted more than once.
  // The row's `controlId` and the input's `id` must be built the same way, or they no longer refer
  // to each other.
  const id = useId();
  return (
    <>
      <SettingsGroup
        title={t('System notifications')}
        description={t('macOS decides whether Corvelane can show desktop notifications at all.')}
      >
        <SettingsRow title={t('macOS notification access')} description={descriptionForPermissionStatus(status, t)}>
          {labelForPermissionStatus(status, t)}
        </SettingsRow>
        {(status === 'default' || status === 'denied') && (
          <SettingsRow
            title={t('Turn on notifications')}
            description={t(
              status === 'default'
                ? 'Corvelane asks macOS when active work first moves into the background. You can also ask now.'
                : 'macOS notifications are already turned off for Corvelane. Open System Settings to enable them again.',
            )}
          >
            <button
              type="button"
              className="button"
              disabled={props.notificationPermissionPending}
              onClick={
                status === 'default' ? props.onRequestNotificationPermission : props.onOpenSystemNotificationSettings
              }
            >
              {t(status === 'default' ? 'Ask macOS' : 'Open System Settings')}
            </button>
          </SettingsRow>
        )}
      </SettingsGroup>
      <SettingsGroup
        title={t('In-app alerts')}
        description={t('What Corvelane tells you about, once macOS allows it.')}
      >
        {alerts.map(({ preference, title, description }) => (
          <SettingsRow key={preference} title={t(title)} description={t(description)} controlId={`${id}${preference}`}>
            <input
              id={`${id}${preference}`}
              type="checkbox"
              aria-label={t(title)}
              checked={notificationPreferences[preference]}
              onChange={(event) =>
                props.onSetPreferences({ notificationPreferences: { [preference]: event.target.checked } })
              }
            />
          </SettingsRow>
        ))}
      </SettingsGroup>
    </>
  );
}
