/*
 * Lays out the kit's components with fixed sample data in titled sections, and doubles as the
 * scene that `kit.test.ts` drives. State at the top of `Kit` ties the samples together: a mode
 * picked in one control shows in another, and a single `open` value decides which dialog or sheet
 * is up. The menu, the popover and plain buttons all set that value, while the dialogs and the
 * sheet stand at the end of the page and only read it or clear it. Labels, ids and the order of
 * menu items are relied on by the tests.
 */
import {
  Archive,
  CircleAlert,
  CircleDashed,
  Compass,
  CornerDownLeft,
  Ellipsis,
  Flag,
  Folder,
  Repeat,
  Search,
  Tag,
  Trash2,
  TriangleAlert,
} from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useActionHandler } from '../hotkeys/HotkeyProvider.tsx';
import { EntityIcon } from '../icons/EntityIcon.tsx';
import { toast } from '../toast/toast.ts';
import { Badge, ColorDot, Keys, LabelChip } from './Badge.tsx';
import { Button, Chip, IconButton } from './Button.tsx';
import { Checkbox, RadioList, Segmented, Select, Switch, Tabs } from './Choice.tsx';
import { ConfirmDialog, Dialog } from './Dialog.tsx';
import { SecretField, TextArea, TextField } from './Field.tsx';
import { ContextMenu, Menu, MenuCheckItem, MenuItem, MenuSeparator, SubMenu } from './Menu.tsx';
import { Picker } from './Picker.tsx';
import { Popover } from './Popover.tsx';
import { Sheet } from './Sheet.tsx';
import { Banner, EmptyPanel, FadeOverflowText, Progress, Skeleton } from './Surface.tsx';
import { WorkspacePickerList } from './WorkspacePickerList.tsx';

/**
 * `as const` keeps the literal types, so that each entry fits the `variant` prop; a plain array
 * would widen to `string`. Each name is also the button's text and key.
 */
const VARIANTS = ['primary', 'secondary', 'ghost', 'danger'] as const;
/**
 * Shared by all the remote samples. `WorkspacePickerList` only looks at whether a `remoteServer`
 * is there, so the fields inside have no effect on the rows.
 */
const REMOTE = { url: 'wss://server.example', token: '', remoteWorkspaceId: 'r' };
/**
 * The name serves as the id too, so `selectedId` and the key in `remoteHealth` further down must
 * repeat it exactly. Only the first has no server, since spreading `false` adds nothing. The three
 * rows thus differ: 'Stockroom' is local and selected, the long name is remote without an entry
 * and counts as 'ok', and 'Warehouse' is in 'error' and can't be pressed.
 */
const WORKSPACES = ['Stockroom', 'A workspace with a name that is much too long for its row', 'Warehouse'].map(
  (name, index) => ({
    id: name,
    name,
    slug: name,
    rootPath: '',
    createdAt: 0,
    ...(index > 0 && { remoteServer: REMOTE }),
  }),
);
/**
 * Feeds both the `Select`, which gets `id` renamed to `value`, and the `Picker`, which takes the
 * items as they are. The picker's search goes through labels and keywords, not descriptions:
 * 'expl' finds 'Explore' by its label, and 'prompts' would not find 'Ask to Edit'.
 */
const MODES = [
  { id: 'safe', label: 'Explore', icon: <Compass />, description: 'Read-only exploration.' },
  {
    id: 'ask',
    label: 'Ask to Edit',
    icon: <CircleAlert className="tone-info" />,
    description: 'Prompts before edits.',
  },
  { id: 'run', label: 'Execute', icon: <Repeat className="tone-accent" />, description: 'No prompts.' },
];

/** An icon from a file that tries to be more. */
const BAD_SVG = `<svg viewBox="0 0 24 24" class="fixed inset-0" style="position: fixed" onload="document.title = 'hacked'">
  <script>document.title = 'hacked'</script><style>* { color: red }</style>
  <foreignObject><iframe srcdoc="x"></iframe></foreignObject>
  <path d="M4 4h16v16H4z" fill="currentColor" onclick="document.title = 'hacked'" />
</svg>`;

/** Every part of the kit in one place, to look at and to try. @contract */
export default function Kit() {
  // Shared by the `Segmented` and the `RadioList`, and used for nothing else here, so a choice
  // doesn't change the look of the page. The radio list offers only 'light' and 'dark'; after
  // 'System' is chosen above, none of its options matches the value.
  const [theme, setTheme] = useState<'light' | 'dark' | 'system'>('light');
  // The tab's content is this value itself, so the text under the tabs shows which one is active.
  const [tab, setTab] = useState<'sessions' | 'assets'>('sessions');
  // Must be an id from `MODES`. The `Select` and the `Picker` both read and set it, and a test
  // chooses in the picker and then reads the result from the select.
  const [mode, setMode] = useState('ask');
  // Kept here and not in the menu, so the check mark outlasts the closing of the menu and is the
  // same in the button's menu and the context menu.
  const [isFlagged, setFlagged] = useState(true);
  // One value for all three, so at most one of them is open. Save in the rename dialog moves
  // straight from 'rename' to 'confirm' in one step. Their `onOpenChange` handlers ignore the
  // argument and set null, so whatever change they report counts as closing. The popover keeps its
  // own open state and can therefore stay open below the confirm dialog.
  const [open, setOpen] = useState<'rename' | 'confirm' | 'sheet' | null>(null);
  // Makes the action visible as a toast. The Escape test looks for this text to tell whether a key
  // press got past everything that was open.
  useActionHandler('chat.interrupt', () => toast.info('Interrupted'));
  // Used for both the button's menu and the context menu, so a change here shows in both. Keep
  // 'Status' first and 'Delete' last: the keyboard test expects the first to be highlighted on
  // opening and reaches the last with End.
  const sessionMenu = (
    <>
      <SubMenu icon={<CircleDashed />} label="Status">
        <MenuItem>Todo</MenuItem>
        <MenuItem>Done</MenuItem>
      </SubMenu>
      <MenuCheckItem icon={<Flag />} checked={isFlagged} onCheckedChange={setFlagged}>
        Flagged
      </MenuCheckItem>
      <MenuItem icon={<Archive />} keys="E">
        Archive
      </MenuItem>
      <MenuItem icon={<Tag />} disabled>
        Labels
      </MenuItem>
      <MenuSeparator />
      <MenuItem icon={<Trash2 />} keys="Del" isDanger onSelect={() => setOpen('confirm')}>
        Delete
      </MenuItem>
    </>
  );
  // The tests find buttons by their exact accessible name, such as 'Popover', 'More' or 'Mode'.
  // Renaming one breaks its test, and so does a second button of the same name, because the
  // locator would then match two elements.
  return (
    <main className="grid h-full grid-cols-1 content-start gap-x-14 gap-y-6 overflow-auto bg-paper p-8 wide:grid-cols-2">
      <Part title="Buttons">
        {VARIANTS.map((variant) => (
          <Button key={variant} variant={variant}>
            {variant}
          </Button>
        ))}
        <Button disabled>disabled</Button>
        <Button variant="primary" isLoading>
          Saving...
        </Button>
        <IconButton label="Search" keys={['Ctrl', 'F']}>
          <Search />
        </IconButton>
        <Chip>
          <Folder />
          stock-import
        </Chip>
      </Part>
      <Part title="Selection">
        <Checkbox aria-label="Checked" defaultChecked />
        <Checkbox aria-label="Unchecked" />
        <Switch aria-label="On" defaultChecked />
        <Switch aria-label="Off" />
        <Switch aria-label="Disabled" defaultChecked disabled />
        <Segmented
          aria-label="Theme"
          value={theme}
          onValueChange={setTheme}
          options={[
            { value: 'light', label: 'Light' },
            { value: 'dark', label: 'Dark' },
            { value: 'system', label: 'System' },
          ]}
        />
        <Select
          aria-label="Model"
          value={mode}
          onValueChange={setMode}
          options={MODES.map(({ id, ...option }) => ({ ...option, value: id }))}
        />
      </Part>
      <Part title="Fields">
        <TextField label="Name" placeholder="Enter a name..." />
        <TextField label="Name" defaultValue="Price lists" disabled />
        <SecretField label="API key" defaultValue="sk-secret" error="Please enter a valid API key" />
        <TextArea label="Notes" description="Only you see them." defaultValue="Two lines" />
      </Part>
      <Part title="Badges">
        <Badge>Default</Badge>
        <Badge tone="success">Active</Badge>
        <Badge tone="destructive">1 failed</Badge>
        <Keys keys={['Ctrl', 'N']} />
        <LabelChip color="#2e7fd1">Imports</LabelChip>
        <ColorDot color="#c2571a" />
        <EntityIcon
          className="text-accent"
          icon={{ kind: 'file', value: '', rawSvg: BAD_SVG }}
          fallback={<Folder />}
          alt="Own icon"
        />
        <EntityIcon icon={{ kind: 'emoji', value: '🐟' }} fallback={<Folder />} />
        <EntityIcon icon={{ kind: 'fallback' }} fallback={<Folder />} />
        <span className="pill">Deletes data</span>
        <span className="mention">price-lists.xlsx</span>
        <Tabs
          className="w-full"
          value={tab}
          onValueChange={setTab}
          options={[
            { value: 'sessions', label: 'Sessions' },
            { value: 'assets', label: 'Assets' },
          ]}
        >
          <p className="py-2">{tab}</p>
        </Tabs>
        <RadioList
          aria-label="Send with"
          value={theme}
          onValueChange={setTheme}
          options={[
            { value: 'light', label: 'Enter', description: 'Shift and Enter begin a new line.' },
            { value: 'dark', label: 'Ctrl and Enter' },
          ]}
        />
      </Part>
      <Part title="What floats">
        <Menu
          trigger={
            <IconButton label="More">
              <Ellipsis />
            </IconButton>
          }
        >
          {sessionMenu}
        </Menu>
        <ContextMenu menu={sessionMenu}>
          <Chip>Right click</Chip>
        </ContextMenu>
        <Picker
          trigger={<Chip>Mode</Chip>}
          groups={[{ items: MODES }]}
          selectedIds={[mode]}
          onSelect={setMode}
          emptyText="Nothing found"
          footer={
            <>
              <span className="fill">Next permission mode</span>
              <Keys keys={['Shift', 'Tab']} />
            </>
          }
        />
        <Popover trigger={<Button>Popover</Button>}>
          <Button onClick={() => setOpen('confirm')}>Confirm</Button>
          <IconButton label="Explained">
            <Compass />
          </IconButton>
        </Popover>
        <Button onClick={() => setOpen('rename')}>Dialog</Button>
        <Button onClick={() => setOpen('sheet')}>Sheet</Button>
        <Button
          onClick={() => {
            // One click raises three toasts of different kinds, so they can be seen together.
            toast.loading('Installing the update...', { description: 'The app restarts by itself' });
            toast.error('Couldn’t stop the task', { description: 'The task has no running process' });
            // Pressing Undo raises a fourth toast and changes nothing else; there is no archived
            // session behind it.
            const undo = { label: 'Undo', onClick: () => toast.info('Restored') };
            toast.success('Session archived', { description: 'Moved to the archive', action: undo });
          }}
        >
          Toasts
        </Button>
      </Part>
      <Part title="States">
        <Banner isDanger action={<Button>Retry</Button>}>
          <b>Cannot connect to the remote server</b>
        </Banner>
        <Progress>Pondering... 12s</Progress>
        <Skeleton width="100%" />
        <Skeleton width="60%" />
        <div className="w-64">
          <WorkspacePickerList
            workspaces={WORKSPACES}
            selectedId="Stockroom"
            onSelect={() => {}}
            remoteHealth={new Map([['Warehouse', 'error']])}
            emptyLabel="No workspaces"
          />
        </div>
        <div className="w-40">
          <FadeOverflowText>A title that is longer than its place</FadeOverflowText>
        </div>
        <EmptyPanel icon={<Archive />} title="No archived sessions" description="What you archive comes here." />
      </Part>
      <Dialog
        open={open === 'rename'}
        onOpenChange={() => setOpen(null)}
        title="Rename Session"
        footer={
          <>
            <Button onClick={() => setOpen(null)}>Cancel</Button>
            <Button variant="primary" onClick={() => setOpen('confirm')}>
              Save
              <CornerDownLeft className="icon-small" />
            </Button>
          </>
        }
      >
        <TextField aria-label="Title" defaultValue="Price lists" />
      </Dialog>
      <ConfirmDialog
        open={open === 'confirm'}
        onOpenChange={() => setOpen(null)}
        onConfirm={() => setOpen(null)}
        title="Delete conversation"
        icon={<TriangleAlert className="tone-destructive" />}
        confirmLabel="Delete"
        isDanger
      >
        This action cannot be undone.
      </ConfirmDialog>
      <Sheet open={open === 'sheet'} onOpenChange={() => setOpen(null)} title="Session">
        <button type="button" className="menu-item">
          <Flag />
          <span className="menu-item-text">Flag</span>
        </button>
      </Sheet>
    </main>
  );
}

/**
 * Puts the samples in a row that wraps under a heading. A child as wide as the row, such as the
 * `Tabs` with `w-full`, gets a line to itself.
 */
function Part({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <h2 className="mb-3 type-caption text-tertiary">{title}</h2>
      <div className="flex flex-wrap items-center gap-3">{children}</div>
    </section>
  );
}
