/*
 * Checks what "always allow" remembers of a shell command, and which hosts a curl call may be
 * approved for. Both work on parsed commands, so the parser is set up before the tables run.
 */
import { beforeAll, expect, test } from 'vitest';
import { initBashParser } from '../bash-validator/parser.ts';
import { getBashRememberKey, getNetworkCommandHosts } from './remember-keys.ts';

beforeAll(initBashParser);

// Three outcomes: leading words cover later variants, `exact:` covers just these arguments, and
// undefined means asking every time. `git fetch origin -q` drops its harmless option, while
// `--upload-pack` forces the exact form.
test.each([
  ['git status', 'git status'],
  ['git commit -m "fix"', 'git commit'],
  ['git push origin main', undefined],
  ['git -C repo status', undefined],
  ['git fetch origin -q', 'git fetch origin'],
  ['git fetch . --upload-pack="touch x"', 'exact:["git","fetch",".","--upload-pack=touch x"]'],
  ['git config --global user.name Ada', 'exact:["git","config","--global","user.name","Ada"]'],
  ['npm install -D typescript', 'exact:["npm","install","-D","typescript"]'],
  ['npm install a b c', 'exact:["npm","install","a","b","c"]'],
  ['aws s3 ls bucket/path', 'aws s3 ls bucket/path'],
  ['aws s3 cp a b', 'exact:["aws","s3","cp","a","b"]'],
  ['npm run build', 'exact:["npm","run","build"]'],
  ['npx tsc', 'exact:["npx","tsc"]'],
  ['gh api repos', undefined],
  ['docker run --rm alpine', undefined],
  ['docker system prune', undefined],
  ['make "my target"', undefined],
  ['/bin/mkdir -p a/b', '/bin/mkdir'],
  ['code notes.md', 'code'],
  ['code --install-extension x', 'exact:["code","--install-extension","x"]'],
  ['ls -la', 'exact:["ls","-la"]'],
  ['sudo ls', undefined],
  ['ls | head', undefined],
  ['FOO=1 make', undefined],
  ['make > log', undefined],
])('"always allow" of %s remembers %s', (command, key) => {
  // The folder follows on a second line, so an approval doesn't carry over to another one; `key
  // &&` leaves undefined as it is.
  expect(getBashRememberKey(command, '/w')).toBe(key && `${key}\n/w`);
});

// Hosts come in lower case, without port or duplicates. An empty list means that curl names no
// address, while undefined rules out approval by host, as for `-o`, a POST or a missing leading
// `-q`.
test.each([
  ['curl -qsS https://API.example.com/x', ['api.example.com']],
  ['curl --disable -H "A: b" -- http://a.example b.example:80/x http://a.example', ['a.example', 'b.example']],
  ['curl -q', []],
  ['./curl -q https://a.example', undefined],
  ['curl -s https://a.example', undefined],
  ['curl -q -o out https://a.example', undefined],
  ['curl -q -sXPOST https://a.example', undefined],
  ['curl -q -H @file https://a.example', undefined],
  ['curl -q ftp://a.example', undefined],
  ['curl -q "https://a.example\\\\@b.example"', undefined],
])('%s reaches %j', (command, hosts) => {
  expect(getNetworkCommandHosts(command)).toEqual(hosts);
});
