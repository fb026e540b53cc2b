/*
 * Shows a workspace's extensions as a searchable list with details of the chosen one. The view
 * turns the runtime snapshot into what ResourceBrowser needs: an id, the texts to search and a
 * card for each extension. The browser hands an extension to the render function, which joins it
 * with the compatibility records of the same path and passes both to the detail. The detail builds
 * its sections from the small components below, and its buttons call handlers that the parent gave
 * to the view.
 */
import type { ReactNode } from 'react';
import type { CommandCompatibilityRecord } from '../../common/extension-ui.ts';
import type { RuntimeExtension, RuntimeSnapshot } from '../../common/runtime.ts';
import type { WorkspaceRecord } from '../../common/state.ts';
import { useI18n } from '../ui/i18n.tsx';
import { extensionScopeLabel, extensionSourceSummary, isManageableExtension } from '../ui/page-constants.ts';
import { DetailItem, NoWorkspace, ResourceBrowser, ResourceHeading } from './resource-browser.tsx';

interface ExtensionsViewProps {
  /**
   * Without one there is no browser, just the project chooser and a notice.
   */
  workspace: WorkspaceRecord | undefined;
  /** Where another one is chosen. */
  project: ReactNode;
  /**
   * While undefined, the browser gets an empty list, as it does for a runtime without extensions.
   */
  runtime: RuntimeSnapshot | undefined;
  /** What was learned about the workspace's commands by running them. */
  commandCompatibility?: readonly CommandCompatibilityRecord[];
  onRefresh: () => void;
  onOpenExtensionFolder: (path: string) => void;
  onToggleExtension: (path: string, enabled: boolean) => void;
}

/**
 * The path identifies an extension throughout: as its id in the browser, in the match with
 * compatibility records and in the calls that open its folder or toggle it. Two extensions may
 * thus share a display name.
 */
export function ExtensionsView(props: ExtensionsViewProps) {
  // Leaving the records out is the same as an empty list: every command is then listed as unknown.
  const { workspace, runtime, commandCompatibility = [] } = props;
  const { t } = useI18n();
  if (!workspace) {
    const text = t('From the chosen project and your own extensions folder.');
    return (
      <>
        {props.project}
        <NoWorkspace caption={t('Extensions')} text={text} />
      </>
    );
  }

  // Gives false for an empty list, so that a card gets no text such as "0 problems". With three
  // tools, '{count} tools' is filled in with 3.
  const count = (label: string, items: readonly unknown[]) => items.length > 0 && t(label, { count: items.length });
  return (
    <ResourceBrowser
      title={t('Extensions')}
      introduction={t('Programs that give the agent more tools.')}
      searchLabel={t('Search extensions')}
      project={props.project}
      onRefresh={props.onRefresh}
      resources={runtime?.extensions ?? []}
      idOf={({ path }) => path}
      textsOf={(extension) => [
        extension.displayName,
        extension.path,
        extension.sourceInfo.source,
        extensionSourceSummary(extension),
        ...extension.commands,
        ...extension.tools,
        ...extension.flags,
        ...extension.shortcuts,
        ...extension.diagnostics.map(({ message }) => t(message)),
      ]}
      cardOf={(extension) => ({
        title: t(extension.displayName),
        enabled: extension.enabled,
        description: t(extension.description ?? extensionScopeLabel(extension)),
        facts: [
          t(extensionScopeLabel(extension)),
          count('{count} commands', extension.commands),
          count('{count} tools', extension.tools),
          count('{count} problems', extension.diagnostics),
        ],
      })}
      emptyList={<ExtensionsEmptyState message={t('Refresh to find them.')} />}
      emptyDetail={<ExtensionsEmptyState message={t('Refresh to see what they add.')} />}
    >
      {(extension) => (
        <ExtensionDetail
          extension={extension}
          compatibility={commandCompatibility
            .filter(({ extensionPath }) => extensionPath === extension.path)
            .toSorted((left, right) => left.commandName.localeCompare(right.commandName))}
          {...props}
        />
      )}
    </ResourceBrowser>
  );
}

function ExtensionsEmptyState({ message }: { message: string }) {
  const { t } = useI18n();
  return (
    <div className="empty">
      <h3>{t('No extensions found')}</h3>
      <p>{message}</p>
    </div>
  );
}

interface ExtensionDetailProps extends Pick<ExtensionsViewProps, 'onOpenExtensionFolder' | 'onToggleExtension'> {
  extension: RuntimeExtension;
  compatibility: readonly CommandCompatibilityRecord[];
}

/**
 * The view spreads its own props into this one, which is how the two handlers get here. The folder
 * and toggle buttons appear just for extensions that isManageableExtension accepts. The toggle
 * asks for the opposite of the current state, and the label changes when an extension with the new
 * state comes in.
 */
function ExtensionDetail(props: ExtensionDetailProps) {
  const { extension, compatibility, onOpenExtensionFolder, onToggleExtension } = props;
  const { displayName, path, enabled, sourceInfo } = extension;
  const { t } = useI18n();
  return (
    <>
      <ResourceHeading title={t(displayName)} source={t(extensionScopeLabel(extension))} enabled={enabled} />
      <dl>
        <DetailItem label={t('Scope')} value={t(extensionScopeLabel(extension))} />
        <DetailItem label={t('Path')} value={path} isPath />
        {sourceInfo.baseDir && <DetailItem label={t('Base dir')} value={sourceInfo.baseDir} isPath />}
      </dl>
      {isManageableExtension(extension) && (
        <footer>
          <button type="button" className="button" onClick={() => onOpenExtensionFolder(path)}>
            {t('Open folder')}
          </button>
          <button type="button" className="button" onClick={() => onToggleExtension(path, !enabled)}>
            {t(enabled ? 'Disable' : 'Enable')}
          </button>
        </footer>
      )}
      <ExtensionContributionSection
        title={t('Commands')}
        names={extension.commands}
        emptyText={t('It adds no commands.')}
      />
      <ExtensionCompatibilitySection commands={extension.commands} records={compatibility} />
      <ExtensionContributionSection title={t('Tools')} names={extension.tools} emptyText={t('It adds no tools.')} />
      <ExtensionContributionSection title={t('Flags')} names={extension.flags} emptyText={t('It adds no flags.')} />
      <ExtensionContributionSection
        title={t('Shortcuts')}
        names={extension.shortcuts}
        emptyText={t('It adds no shortcuts.')}
      />
      <ExtensionDiagnostics diagnostics={extension.diagnostics} />
    </>
  );
}

function DetailSection({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <h3>{title}</h3>
      {children}
    </section>
  );
}

interface ContributionProps {
  title: string;
  names: readonly string[];
  emptyText: string;
}

/**
 * An empty list still gets its section, with the hint in place of the tokens, so that the reader
 * sees that there are none.
 */
function ExtensionContributionSection({ title, names, emptyText }: ContributionProps) {
  return (
    <DetailSection title={title}>
      {names.length > 0 ? (
        <Tokens tokens={names.map((name) => ({ text: name }))} />
      ) : (
        <p className="hint">{emptyText}</p>
      )}
    </DetailSection>
  );
}

interface CompatibilityProps {
  commands: readonly string[];
  records: readonly CommandCompatibilityRecord[];
}

/**
 * Puts commands that worked first, then those that need a terminal, then those without a record.
 * With the commands review and plan and one supported record review:fast, it shows "review:fast ·
 * Works here" and "plan · Unknown"; review gets no token of its own. The colon in the prefix test
 * keeps a record named reviewer from counting for review.
 */
function ExtensionCompatibilitySection({ commands, records }: CompatibilityProps) {
  const { t } = useI18n();
  // Filtering keeps the order of the records, which the view has sorted by command name.
  const withStatus = (status: CommandCompatibilityRecord['status']) =>
    records.filter((record) => record.status === status);
  // The record of one variant of a command, "name:variant", counts for the command.
  const isKnown = (command: string) =>
    records.some(({ commandName }) => commandName === command || commandName.startsWith(`${command}:`));
  return (
    <DetailSection title={t('Which commands work')}>
      <p className="hint">{t('As seen when they ran here. Others are not known yet.')}</p>
      <Tokens
        tokens={[
          ...withStatus('supported').map(({ commandName }) => ({ text: `${commandName} · ${t('Works here')}` })),
          ...withStatus('terminal-only').map(({ commandName }) => ({
            text: `${commandName} · ${t('Only in a terminal')}`,
            isWarning: true,
          })),
          ...commands
            .filter((command) => !isKnown(command))
            .map((command) => ({ text: `${command} · ${t('Unknown')}` })),
        ]}
      />
    </DetailSection>
  );
}

/**
 * Each text is also its React key, so the texts in one list have to differ.
 */
function Tokens({ tokens }: { tokens: readonly { text: string; isWarning?: boolean }[] }) {
  return (
    <ul className="resource-tokens">
      {tokens.map(({ text, isWarning }) => (
        <li key={text} className={isWarning ? 'badge tone-pending' : 'badge'}>
          {text}
        </li>
      ))}
    </ul>
  );
}

/**
 * The index serves as key because two problems may have the same message. A diagnostic of type
 * error gets the error tone, and one of another type the active tone.
 */
function ExtensionDiagnostics({ diagnostics }: Pick<RuntimeExtension, 'diagnostics'>) {
  const { t } = useI18n();
  return (
    <DetailSection title={t('Problems')}>
      {diagnostics.map(({ type, message, path }, index) => (
        <div key={index} className={`banner ${type === 'error' ? 'tone-error' : 'tone-active'}`}>
          <span>
            {t(message)}
            {path && <code>{path}</code>}
          </span>
        </div>
      ))}
      {diagnostics.length === 0 && <p className="hint">{t('None.')}</p>}
    </DetailSection>
  );
}
