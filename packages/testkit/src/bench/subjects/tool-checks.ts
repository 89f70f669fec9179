/*
 * Measures the checks that run before a Bash tool call, for a short command and a very long one,
 * each in two permission modes, beside the start of a program that does nothing. The
 * configuration, default permissions, parser and workspace are set up first and then shared by the
 * checks. No command is run here, only checked.
 */
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { initBashParser } from '@orvik/shared/agent/bash-validator/parser';
import { PermissionManager } from '@orvik/shared/agent/core/permission-manager';
import { runPreToolUseChecks } from '@orvik/shared/agent/core/pre-tool-use';
import { setPermissionMode } from '@orvik/shared/agent/mode-manager';
import type { PermissionMode } from '@orvik/shared/agent/mode-types';
import { installDefaultPermissions } from '@orvik/shared/agent/permissions-config';
import { ensureConfigDir } from '@orvik/shared/config/storage';
import { createAbsentPorts } from '@orvik/shared/ports/ports';
import { DEFAULT_WORKSPACES_DIR } from '@orvik/shared/workspaces/paths';
import { createWorkspaceAtPath } from '@orvik/shared/workspaces/storage';
import { compare } from '../compare.ts';

ensureConfigDir();
installDefaultPermissions();
await initBashParser();
const root = join(DEFAULT_WORKSPACES_DIR, 'one');
createWorkspaceAtPath(root, 'One');
const plansFolderPath = join(root, 'sessions/s1/plans');
const permissionManager = new PermissionManager({ workspaceId: 'one', sessionId: 's1', workingDirectory: root });
const ports = createAbsentPorts();

/**
 * The mode doubles as the session's id, so "safe" and "ask" are two sessions and neither run
 * changes the mode of the other.
 */
function check(mode: PermissionMode, command: string) {
  setPermissionMode(mode, mode, { changedBy: 'user' });
  return runPreToolUseChecks({
    toolName: 'Bash',
    input: { command },
    sessionId: mode,
    permissionMode: mode,
    workspaceRootPath: root,
    workspaceId: 'one',
    plansFolderPath,
    workingDirectory: root,
    activeSourceSlugs: [],
    allSourceSlugs: [],
    hasSourceActivation: false,
    permissionManager,
    ports,
  });
}

const short = 'git log --oneline | head -20 && ls -la src';
/**
 * The repeated line has 38 characters, so 2,600 of them make 98,800, about 100 kB. The quotes
 * around the first EOF keep a shell from expanding the backticks and `$5`; the last line break
 * puts the closing EOF on a line of its own.
 */
const long = `cat <<'EOF' > ${join(plansFolderPath, 'plan.md')}\n${'- Read `a.ts`, then "b.ts" (it is $5)\n'.repeat(2600)}EOF`;
await compare({ name: 'Start of a program that does nothing', times: 5, run: () => spawnSync('true') }, [
  { name: 'Check of a short command in Explore mode', times: 50, run: () => check('safe', short) },
  { name: 'Check of a short command in Ask mode', times: 50, run: () => check('ask', short) },
  { name: 'Check of a heredoc of 100 kB in Explore mode', run: () => check('safe', long) },
  { name: 'Check of a heredoc of 100 kB in Ask mode', run: () => check('ask', long) },
]);
