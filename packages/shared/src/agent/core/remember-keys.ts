import { dirname } from 'node:path';
import { parseSimpleCommand } from '../bash-validator/read-only.ts';
import { canonicalizePotentialPath, resolveTarget } from '../path-containment.ts';

const words = (...lines: string[]): ReadonlySet<string> => new Set(lines.join(' ').split(' '));

/** By name; those of two words by name and first argument. */
const DANGEROUS_COMMANDS: ReadonlySet<string> = new Set([
  ...words(
    'rm rmdir sudo su chmod chown chgrp mv cp dd mkfs fdisk parted kill killall pkill reboot shutdown halt poweroff',
    'curl wget ssh scp rsync',
  ),
  ...subcommands('git', 'push reset rebase checkout clean restore switch stash branch tag rm worktree gc reflog'),
  ...subcommands('kubectl', 'apply delete drain replace'),
  ...subcommands('helm', 'install upgrade uninstall rollback'),
  ...subcommands('terraform', 'apply destroy'),
  ...subcommands('tofu', 'apply destroy'),
  ...subcommands('pulumi', 'up destroy'),
  ...subcommands('npm', 'publish unpublish'),
  ...subcommands('wrangler', 'deploy publish'),
  ...['pnpm publish', 'yarn publish', 'bun publish', 'cargo publish', 'gem push', 'docker push', 'podman push'],
  ...['netlify deploy', 'fly deploy', 'flyctl deploy', 'firebase deploy'],
]);

/** Commands that run another command. */
const COMMAND_WRAPPERS = words(
  'sudo su doas pkexec gosu runuser run0 sg newgrp setpriv chpst env xargs nohup time timeout watch exec eval command',
  'builtin nice ionice stdbuf script parallel chroot flock caffeinate arch unbuffer strace ltrace dtruss sandbox-exec',
  'firejail bwrap nsenter unshare',
);

const KEYED_BY_LEADING_WORDS = words(
  'git gh glab hg svn',
  'npm npx pnpm pnpx yarn bun bunx deno pip pip3 pipx uv uvx poetry conda gem bundle cargo go composer brew port apt',
  'apt-get dnf yum pacman mise asdf nix',
  'make just rake gradle gradlew mvn dotnet swift xcodebuild flutter dart cmake ninja bazel',
  'docker podman kubectl helm terraform tofu pulumi aws gcloud az doctl fly flyctl vercel netlify wrangler heroku',
  'supabase firebase',
  'systemctl launchctl service',
);

const KEYED_BY_NAME = words('mkdir touch open xdg-open code cursor subl zed pbcopy say afplay notify-send sleep');
const OPENERS = words('open xdg-open code cursor subl zed');

/** An option that is not here may name another program, package or configuration: `git fetch --upload-pack=…`. */
const HARMLESS_OPTIONS = words(
  '-a -A -D -q -v --all --amend --dry-run --json --no-color --no-edit --quiet --release --save-dev --silent --verbose',
);
/** Options whose value is a text for people, by the words before them. */
const TEXT_OPTIONS: ReadonlyMap<string, ReadonlySet<string>> = new Map([
  ['git commit', words('-m -am --message')],
  ['gh issue create', words('-b -t --body --title')],
  ['gh pr create', words('-b -t --body --title')],
]);

const MAX_LEADING_WORDS = 3;
const NEVER_REMEMBERED_SUBCOMMANDS: ReadonlySet<string> = new Set(['gh api']);
const RUNNER_COMMANDS = words('npx pnpx bunx uvx');
const RUNNER_SUBCOMMANDS = words('run exec x dlx run-script');

const DESTRUCTIVE_WORD =
  /(?:^|[-:_])(?:rm|rb|rmi|del|delete|remove|destroy|terminate|purge|drop|prune|kill|wipe|reset|revoke|uninstall|unpublish|deregister)(?:[-:_]|$)/i;

/** What such a command does depends on the places it names. */
const TARGET_SENSITIVE_WORD =
  /^(?:cp|copy|copy-files|mv|move|scp|ssh|r?sync|upload(?:-file|-batch)?|download(?:-file|-batch)?|(?:get|put)-object)$/i;

const SAFE_CURL_SHORT_FLAGS = words('4 6 f g G i I N q s S');
const SAFE_CURL_SHORT_VALUE_OPTIONS = words('A e H m r u X');
const SAFE_CURL_LONG_FLAGS = words(
  '--compressed --disable --fail --fail-early --fail-with-body --get --globoff --head --http0.9 --http1.0 --http1.1',
  '--http2 --http2-prior-knowledge --http3 --http3-only --include --ipv4 --ipv6 --keepalive --no-buffer --no-keepalive',
  '--no-progress-meter --path-as-is --raw --retry-all-errors --retry-connrefused --show-error --silent --tcp-fastopen',
  '--tcp-nodelay',
);
const SAFE_CURL_LONG_VALUE_OPTIONS = words(
  '--ciphers --connect-timeout --curves --header --limit-rate --max-filesize --max-time --oauth2-bearer --range',
  '--referer --request --retry --retry-delay --retry-max-time --speed-limit --speed-time --tls-max --user --user-agent',
);

/** A user part, the host and a port; the host is a bracketed address or a name. */
const AUTHORITY = String.raw`(?:[^/\\\s@?#]*@)?(\[[0-9a-f:.]+\]|[a-z0-9-]+(?:\.[a-z0-9-]+)*)(?::\d+)?`;
const HTTP_ADDRESS = new RegExp(String.raw`^https?://${AUTHORITY}(?:[/?#]\S*)?$`, 'i');
const BARE_ADDRESS = new RegExp(String.raw`^${AUTHORITY}(?:[/?#]\S*)?$`, 'i');

/**
 * What "always allow" remembers of a shell command: as narrow as the command is risky, and only for the folder that it
 * ran in, since `make` or `./run.sh` is another program elsewhere. Undefined when it must be asked about every time.
 */
export function getBashRememberKey(command: string, workingDirectory: string): string | undefined {
  const key = getCommandKey(command);
  return key && `${key}\n${workingDirectory}`;
}

function getCommandKey(command: string): string | undefined {
  const argv = parseSimpleCommand(command);
  const [first, ...args] = argv ?? [];
  if (!argv || !first) return undefined;
  const name = commandName(first);
  if (COMMAND_WRAPPERS.has(name) || isDangerousArgv(argv)) return undefined;
  if (KEYED_BY_LEADING_WORDS.has(name)) return getLeadingWordsKey(argv, first, name, args);
  const opensWithOptions = OPENERS.has(name) && args.some((arg) => arg.startsWith('-'));
  return KEYED_BY_NAME.has(name) && !opensWithOptions ? first : exactKey(argv);
}

/** Covers every file directly in the folder where the file really lies. */
export function getFileWriteRememberKey(filePath: string, workingDirectory = process.cwd()): string {
  return `write:${dirname(canonicalizePotentialPath(resolveTarget(filePath, workingDirectory)))}`;
}

/** Approves one method and path of one source. */
export function getApiRememberKey(sourceSlug: string, method: string, path: string): string {
  return `exact:api ${JSON.stringify([sourceSlug, method, path])}`;
}

/**
 * The hosts of a curl call that only reads from them, for an approval by host. Undefined for any other command: an
 * option that is not known to be harmless may write a file or send data.
 */
export function getNetworkCommandHosts(command: string): string[] | undefined {
  const [first, ...args] = parseSimpleCommand(command) ?? [];
  // The system's own: a project may hold another program of that name. Only these options, and only in first place,
  // keep it from reading a configuration file with more options.
  if (first !== 'curl' || !/^(?:--disable|-q[46fgGiINsS]*)$/.test(args[0] ?? '')) {
    return undefined;
  }
  const hosts = new Set<string>();
  let areOptionsOver = false;
  for (let i = 0; i < args.length; i++) {
    const arg = args[i] ?? '';
    if (areOptionsOver || !arg.startsWith('-') || arg === '-') {
      const host = hostOf(arg);
      if (!host) return undefined;
      hosts.add(host);
    } else if (arg === '--') {
      areOptionsOver = true;
    } else {
      const used = readSafeCurlOption(arg, args[i + 1]);
      if (used === undefined) return undefined;
      i += used;
    }
  }
  return [...hosts];
}

export function isDangerousArgv(argv: readonly string[]): boolean {
  const name = commandName(argv[0] ?? '');
  return DANGEROUS_COMMANDS.has(name) || DANGEROUS_COMMANDS.has(`${name} ${argv[1]?.toLowerCase()}`);
}

function getLeadingWordsKey(argv: string[], first: string, name: string, args: string[]): string | undefined {
  if (args.some((arg) => DESTRUCTIVE_WORD.test(arg))) return undefined;
  if (args.some((arg) => TARGET_SENSITIVE_WORD.test(arg))) return exactKey(argv);

  const firstOption = args.findIndex((arg) => arg.startsWith('-'));
  const leading = args.slice(0, firstOption < 0 ? undefined : firstOption).slice(0, MAX_LEADING_WORDS);
  if (args.length > 0 && leading.length === 0) return undefined;
  if (NEVER_REMEMBERED_SUBCOMMANDS.has(`${name} ${args[0]?.toLowerCase()}`)) return undefined;
  if (RUNNER_COMMANDS.has(name) || leading.some((word) => RUNNER_SUBCOMMANDS.has(word.toLowerCase()))) {
    return exactKey(argv);
  }
  const key = [first, ...leading];
  if (key.some((word) => /\s/.test(word))) return undefined;
  return isHarmlessRest(args.slice(leading.length), [name, ...leading].join(' ')) ? key.join(' ') : exactKey(argv);
}

/** Whether a command stays what it is with the arguments behind its leading words. */
function isHarmlessRest(args: readonly string[], leading: string): boolean {
  const textOptions = TEXT_OPTIONS.get(leading);
  for (let i = 0; i < args.length; i++) {
    const arg = args[i] ?? '';
    if (textOptions?.has(arg)) i++;
    else if (!HARMLESS_OPTIONS.has(arg)) return false;
  }
  return true;
}

/** How many further arguments a harmless option uses; undefined for any other. */
function readSafeCurlOption(option: string, next: string | undefined): number | undefined {
  if (option.startsWith('--')) {
    const equals = option.indexOf('=');
    const name = equals < 0 ? option : option.slice(0, equals);
    if (SAFE_CURL_LONG_FLAGS.has(name)) return equals < 0 ? 0 : undefined;
    if (!SAFE_CURL_LONG_VALUE_OPTIONS.has(name)) return undefined;
    return readCurlValue(name, equals < 0 ? undefined : option.slice(equals + 1), next);
  }
  for (let i = 1; i < option.length; i++) {
    const letter = option.charAt(i);
    if (SAFE_CURL_SHORT_FLAGS.has(letter)) continue;
    if (!SAFE_CURL_SHORT_VALUE_OPTIONS.has(letter)) return undefined;
    return readCurlValue(`-${letter}`, option.slice(i + 1) || undefined, next);
  }
  return 0;
}

function readCurlValue(name: string, inline: string | undefined, next: string | undefined): number | undefined {
  const value = inline ?? next;
  if (!value) return undefined;
  if (['-H', '--header'].includes(name) && value.trimStart().startsWith('@')) return undefined;
  if (['-X', '--request'].includes(name) && !/^(?:GET|HEAD)$/i.test(value)) return undefined;
  return inline === undefined ? 1 : 0;
}

function hostOf(operand: string): string | undefined {
  return (operand.includes('://') ? HTTP_ADDRESS : BARE_ADDRESS).exec(operand)?.[1]?.toLowerCase();
}

function exactKey(argv: readonly string[]): string {
  return `exact:${JSON.stringify(argv)}`;
}

function commandName(word: string): string {
  return word.slice(word.lastIndexOf('/') + 1).toLowerCase();
}

function subcommands(name: string, actions: string): string[] {
  return actions.split(' ').map((action) => `${name} ${action}`);
}
