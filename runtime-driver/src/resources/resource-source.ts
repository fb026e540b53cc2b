/*
 * Puts together what a session starts with: skills, prompts, extensions and standing instructions
 * from the home and the workspace, narrowed by the settings. A load first finds what there is,
 * then asks for the settings, then loads the remaining extensions side by side. If one of the
 * application's own extensions fails, the whole load fails; a found one that fails becomes an
 * entry in `problems`, and the session goes on without it.
 */
import { messageOf } from '../caught-errors.ts';
import type { ExtensionResource, ResourceSource, SessionResources } from '../internal.ts';
import type { ReadingWork } from '../reading-work.ts';
import type { BuiltinSkill, RuntimeSkill, WorkspaceRef } from '../types.ts';
import { withinTime } from '../extensions/within-time.ts';
import { PATIENCE_S } from './extensions.ts';
import type { FoundExtension } from './extensions.ts';
import { findResources } from './resource-files.ts';
import { arrangeSkills } from './skills.ts';
import type { ResourceSettings } from './skills.ts';

export interface ResourceSourceOptions {
  home: string;
  builtinSkills: readonly BuiltinSkill[];
  /** The application's own extensions: no session runs without them. */
  ownExtensions: readonly FoundExtension[];
  settingsOf: (workspace: WorkspaceRef) => ResourceSettings;
  reading: ReadingWork;
}

/** What a session gets to work with. */
export function createResourceSource({
  home,
  builtinSkills,
  ownExtensions,
  settingsOf,
  reading,
}: ResourceSourceOptions): ResourceSource {
  return {
    load: async (workspace) => {
      const found = await findResources(home, workspace, builtinSkills, reading);
      const settings = settingsOf(workspace);
      const { trusted, enableSkillCommands, disabled } = settings;
      // Prompts, extensions and context files of a project count only while it is trusted. Skills
      // don't pass through here: arrangeSkills keeps those of an untrusted project, but ranks them
      // last and bars the model from starting them.
      const counts = (scope: string) => scope !== 'project' || trusted;
      const problems: SessionResources['problems'][number][] = found.problem ? [found.problem] : [];
      const own = ownExtensions.map((extension) => loadExtension(extension, true));
      const others = found.extensions
        .filter(({ path, sourceInfo }) => counts(sourceInfo.scope) && !disabled.includes(path))
        .map(async (extension) => {
          // Caught in here, since a rejection would reach the Promise.all below and fail the load
          // for every extension. The undefined is filtered out of the result.
          try {
            return await withinTime(loadExtension(extension, false), PATIENCE_S, 'start');
          } catch (error) {
            problems.push({ path: extension.path, message: messageOf(error) });
            return undefined;
          }
        });
      // `problems` is complete only after this wait: the catches above push to it as failures come
      // in.
      const extensions = await Promise.all([...own, ...others]);
      return {
        skills: arrangeSkills(found.skills, settings)
          .filter((skill) => skill.enabled)
          .map(toResource),
        // One called "compact" would take the place of the application's own command.
        prompts: found.prompts.filter(({ sourceInfo }) => counts(sourceInfo.scope)),
        extensions: extensions.filter((extension) => extension !== undefined),
        contextFiles: found.contextFiles.filter(({ scope }) => counts(scope)).map(({ path, text }) => ({ path, text })),
        enableSkillCommands,
        trusted,
        problems,
      };
    },
  };
}

async function loadExtension(extension: FoundExtension, required: boolean): Promise<ExtensionResource> {
  const { path, displayName, sourceInfo } = extension;
  return { path, displayName, sourceInfo, factory: await extension.load(), ...(required ? { required } : {}) };
}

function toResource(skill: RuntimeSkill): SessionResources['skills'][number] {
  const { name, displayName, description, filePath, baseDir, disableModelInvocation, sourceKind } = skill;
  // A built-in skill goes out with the scope 'user' too; `source` still says 'builtin'.
  const scope = sourceKind === 'project' ? 'project' : 'user';
  return {
    name,
    ...(displayName === undefined ? {} : { displayName }),
    description,
    filePath,
    baseDir,
    disableModelInvocation,
    sourceInfo: { path: filePath, source: sourceKind, scope, origin: 'top-level', baseDir },
  };
}
