/*
 * Maps a key to what an edit popover needs: the thing the agent is to change and the texts shown
 * to the user. Each entry of the table is a function that puts the given folder into a file path
 * and returns a row with translation keys. getEditConfig picks the entry, calls it and translates
 * the keys, so nothing is translated while the module loads.
 */
import type { PlainTextKey } from '@orvik/shared/i18n/t';
import { t } from '../../ui/i18n.ts';

/** What the agent is asked to change, for `EditPopover`. */
export interface EditConfig {
  /**
   * Handed on from the row as it is. Its label and instructions are fixed English and do not pass
   * through t, unlike the other fields.
   */
  context: EditContext;
  /**
   * The translated name of the same thing, so it can differ from the label in the context.
   */
  displayLabel: string;
  /**
   * getEditConfig fills this for every key, since a row must have an example key.
   */
  example?: string | undefined;
  /**
   * Stays undefined unless the row names a key for it; in the table only the entries that begin
   * with "add-" do.
   */
  overridePlaceholder?: string | undefined;
}

/**
 * For the entries that add a source or a skill the path is the folder that will hold the new item;
 * for the others it is the file to edit. Several entries may share one file, as the skill's
 * instructions and metadata do, and then the label and instructions tell the agent which part is
 * meant.
 */
export interface EditContext {
  /** Names the thing to the agent, such as "Label Configuration". */
  label: string;
  /** The file or folder to change. */
  filePath: string;
  /** What else the agent must know. */
  instructions?: string | undefined;
}

/**
 * A table entry before translation. It holds keys instead of texts because the table is built
 * once, at load: finished texts would stay in the language of that moment.
 */
interface EditRow {
  /**
   * Complete once the entry's function has run; nothing is added to it later.
   */
  context: EditContext;
  displayLabelKey: PlainTextKey;
  /**
   * Required, so a new entry without an example does not compile.
   */
  exampleKey: PlainTextKey;
  overridePlaceholderKey?: PlainTextKey;
}

/**
 * The tilde is not expanded here and reaches the caller as part of the path. The three entries
 * that use this folder ignore the parameter, so they are the ones that can be asked for without a
 * folder.
 */
const CONFIG_DIR = '~/.orvik-agent';

/** The parameter is the folder of the workspace, or that of the one source or skill that is changed. */
const EDIT_CONFIGS: Readonly<Record<string, (folder: string) => EditRow>> = {
  'add-source': (folder) => ({
    context: { label: 'New source', filePath: `${folder}/sources` },
    displayLabelKey: 'editPopover.label.addSource',
    exampleKey: 'editPopover.example.addSource',
    overridePlaceholderKey: 'editPopover.placeholder.addSource',
  }),
  'add-source-api': (folder) => ({
    context: { label: 'New source for a web API', filePath: `${folder}/sources` },
    displayLabelKey: 'editPopover.label.addApi',
    exampleKey: 'editPopover.example.addSourceApi',
    overridePlaceholderKey: 'editPopover.placeholder.addSourceApi',
  }),
  'add-source-mcp': (folder) => ({
    context: { label: 'New source for an MCP server', filePath: `${folder}/sources` },
    displayLabelKey: 'editPopover.label.addMcpServer',
    exampleKey: 'editPopover.example.addSourceMcp',
    overridePlaceholderKey: 'editPopover.placeholder.addSourceMcp',
  }),
  'add-source-local': (folder) => ({
    context: { label: 'New source for a local folder', filePath: `${folder}/sources` },
    displayLabelKey: 'editPopover.label.addLocalFolder',
    exampleKey: 'editPopover.example.addSourceLocal',
    overridePlaceholderKey: 'editPopover.placeholder.addSourceLocal',
  }),
  'source-config': (folder) => ({
    context: { label: 'Source Configuration', filePath: `${folder}/config.json` },
    displayLabelKey: 'editPopover.label.sourceConfiguration',
    exampleKey: 'editPopover.example.sourceConfig',
  }),
  'source-guide': (folder) => ({
    context: { label: 'Source Documentation', filePath: `${folder}/guide.md` },
    displayLabelKey: 'editPopover.label.sourceDocumentation',
    exampleKey: 'editPopover.example.sourceGuide',
  }),
  'source-permissions': (folder) => ({
    context: { label: 'Source Permissions', filePath: `${folder}/permissions.json` },
    displayLabelKey: 'editPopover.label.sourcePermissions',
    exampleKey: 'editPopover.example.sourcePermissions',
  }),
  'source-tool-permissions': (folder) => ({
    context: {
      label: 'Tool Permissions',
      filePath: `${folder}/permissions.json`,
      instructions: "The patterns name tools of this source's MCP server.",
    },
    displayLabelKey: 'editPopover.label.toolPermissions',
    exampleKey: 'editPopover.example.sourceToolPermissions',
  }),
  'add-skill': (folder) => ({
    context: {
      label: 'New skill',
      filePath: `${folder}/skills`,
      instructions: 'A skill is a folder of its own with a file SKILL.md.',
    },
    displayLabelKey: 'editPopover.label.addSkill',
    exampleKey: 'editPopover.example.addSkill',
    overridePlaceholderKey: 'editPopover.placeholder.addSkill',
  }),
  'skill-instructions': (folder) => ({
    context: {
      label: 'Skill Instructions',
      filePath: `${folder}/SKILL.md`,
      instructions: 'Change the text below the front matter.',
    },
    displayLabelKey: 'editPopover.label.skillInstructions',
    exampleKey: 'editPopover.example.skillInstructions',
  }),
  'skill-metadata': (folder) => ({
    context: {
      label: 'Skill Metadata',
      filePath: `${folder}/SKILL.md`,
      instructions: 'Change the front matter alone.',
    },
    displayLabelKey: 'editPopover.label.skillMetadata',
    exampleKey: 'editPopover.example.skillMetadata',
  }),
  'add-label': (folder) => ({
    context: { label: 'New label', filePath: `${folder}/labels/config.json` },
    displayLabelKey: 'editPopover.label.addLabel',
    exampleKey: 'editPopover.example.addLabel',
    overridePlaceholderKey: 'editPopover.placeholder.addLabel',
  }),
  'edit-labels': (folder) => ({
    context: { label: 'Label Configuration', filePath: `${folder}/labels/config.json` },
    displayLabelKey: 'editPopover.label.labelConfiguration',
    exampleKey: 'editPopover.example.editLabels',
  }),
  'edit-auto-rules': (folder) => ({
    context: {
      label: 'Auto-Apply Rules',
      filePath: `${folder}/labels/config.json`,
      instructions: 'The rules stand in the field autoRules of a label.',
    },
    displayLabelKey: 'editPopover.label.autoApplyRules',
    exampleKey: 'editPopover.example.editAutoRules',
  }),
  'edit-statuses': (folder) => ({
    context: { label: 'Status Configuration', filePath: `${folder}/statuses/config.json` },
    displayLabelKey: 'editPopover.label.statusConfiguration',
    exampleKey: 'editPopover.example.editStatuses',
  }),
  'edit-views': (folder) => ({
    context: { label: 'View Configuration', filePath: `${folder}/views.json` },
    displayLabelKey: 'editPopover.label.viewsConfiguration',
    exampleKey: 'editPopover.example.editViews',
  }),
  'automation-config': (folder) => ({
    context: { label: 'Automation Configuration', filePath: `${folder}/automations.json` },
    displayLabelKey: 'editPopover.label.automationConfiguration',
    exampleKey: 'editPopover.example.automationConfig',
  }),
  'workspace-permissions': (folder) => ({
    context: { label: 'Permission Settings', filePath: `${folder}/permissions.json` },
    displayLabelKey: 'editPopover.label.permissionSettings',
    exampleKey: 'editPopover.example.workspacePermissions',
  }),
  'default-permissions': () => ({
    context: { label: 'Default Permissions', filePath: `${CONFIG_DIR}/permissions/default.json` },
    displayLabelKey: 'editPopover.label.defaultPermissions',
    exampleKey: 'editPopover.example.defaultPermissions',
  }),
  'edit-tool-icons': () => ({
    context: { label: 'Tool Icons', filePath: `${CONFIG_DIR}/tool-icons/tool-icons.json` },
    displayLabelKey: 'editPopover.label.toolIcons',
    exampleKey: 'editPopover.example.editToolIcons',
  }),
  'preferences-notes': () => ({
    context: {
      label: 'Preference Notes',
      filePath: `${CONFIG_DIR}/preferences.json`,
      instructions: 'Change the field notes alone.',
    },
    displayLabelKey: 'editPopover.label.preferencesNotes',
    exampleKey: 'editPopover.example.preferencesNotes',
  }),
};

/**
 * Texts are in the language in force. `folder` is that of the workspace, or of the source or skill that is changed; some
 * contexts need none. Throws for an unknown key.
 */
export function getEditConfig(key: string, folder = ''): EditConfig {
  // The own-property check keeps out names that every object inherits. With a plain lookup,
  // "toString" would find a function, pass the test below and be called as if it were an entry.
  const build = Object.hasOwn(EDIT_CONFIGS, key) ? EDIT_CONFIGS[key] : undefined;
  // Keys are plain strings, so a misspelt one is not caught by the compiler and shows up only
  // here, before any path is built.
  if (!build) throw new Error(`Unknown edit context key: ${key}. Add it to EDIT_CONFIGS in EditPopover`);
  // The folder is joined as given: "add-label" with "/w" yields "/w/labels/config.json". Pass it
  // without a slash at the end, or the path gets two. For entries that use it, the empty default
  // would leave a path that starts at the root, such as "/sources", so their callers must pass
  // one.
  const { context, displayLabelKey, exampleKey, overridePlaceholderKey } = build(folder);
  // Built anew on each call, so a caller that keeps the result also keeps its language; call again
  // after the language changes. The && leaves a missing placeholder undefined instead of asking t
  // for a key that is not there.
  return {
    context,
    displayLabel: t(displayLabelKey),
    example: t(exampleKey),
    overridePlaceholder: overridePlaceholderKey && t(overridePlaceholderKey),
  };
}
