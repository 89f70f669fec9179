/*
 * Chooses the list that stands beside the panels and wires its clicks to navigation. The choice
 * follows the list's own route, while the highlighted row follows the navigation state, so the two
 * can differ: a session list may stand beside a panel of settings and then marks no row. Projects
 * work as a shortcut into sessions: choosing one sets a filter and then moves to the list of all
 * sessions. Lists do not open anything themselves; they call navigate with a route.
 */
import { useAtomValue, useSetAtom } from 'jotai';
import { Plus } from 'lucide-react';
import { memo, type ReactNode, useState } from 'react';
import { PanelHeader } from '../../chat/display/PanelHeader.tsx';
import { SettingsSubpageList } from '../../settings/SettingsSubpageList.tsx';
import { bridge } from '../../ui/bridge.ts';
import { useT } from '../../ui/i18n.ts';
import { IconButton } from '../../ui/kit/Button.tsx';
import { toast } from '../../ui/toast/toast.ts';
import { CreateProjectDialog } from '../lists/CreateProjectDialog.tsx';
import { ProjectsListPanel } from '../lists/ProjectsListPanel.tsx';
import { useProjects } from '../lists/use-projects.ts';
import { useNavigation } from '../navigation/context.ts';
import { routes } from '../navigation/route-table.ts';
import { buildRoute, parseRoute } from '../navigation/routes.ts';
import type { SessionFilter } from '../navigation/types.ts';
import { listRouteAtom } from '../panels/atoms.ts';
import { useAppShell } from '../session/shell-context.ts';
import { NO_FILTERS, sessionListFiltersAtom } from '../sessions/list-state.ts';
import { SessionListPanel } from '../sessions/SessionListPanel.tsx';
import { getFilterTitle } from './navigator-title.ts';

/** The list beside the panels. */
export const Navigator = memo(function Navigator({ leadingAction }: { leadingAction?: ReactNode }) {
  // Parsed from the atom on each draw, so a change of the list's route redraws this even though
  // memo skips draws with equal props.
  const list = parseRoute(useAtomValue(listRouteAtom));
  switch (list.navigator) {
    case 'projects':
      return <Projects leadingAction={leadingAction} />;
    case 'settings':
      return <Settings leadingAction={leadingAction} />;
    case 'sessions':
      return <Sessions filter={list.filter} leadingAction={leadingAction} />;
    default:
      // Other navigators have no list of their own.
      return null;
  }
});

function Sessions({ filter, leadingAction }: { filter: SessionFilter; leadingAction: ReactNode }) {
  // The title may be a text of the window's.
  useT();
  const shell = useAppShell();
  const { state, navigate } = useNavigation();
  // Before the shell is there, the lists are empty and the title is worked out without them.
  const { sessionStatuses: statuses = [], labels = [], views = [] } = shell ?? {};
  // The route carries the current filter along, so opening a session does not throw the user back
  // to another list.
  const open = (id: string) =>
    navigate(buildRoute({ navigator: 'sessions', sessionFilter: filter, details: { type: 'session', id } }));
  return (
    <SessionListPanel
      title={getFilterTitle(filter, { statuses, labels, views })}
      filter={filter}
      openSessionId={state.navigator === 'sessions' ? (state.details?.sessionId ?? null) : null}
      onOpenSession={open}
      onNewSession={() => navigate(routes.action.newSession())}
      leadingAction={leadingAction}
    />
  );
}

function Projects({ leadingAction }: { leadingAction: ReactNode }) {
  const t = useT();
  const workspaceId = useAppShell()?.activeWorkspaceId ?? null;
  const projects = useProjects(workspaceId);
  const { navigate } = useNavigation();
  const setFilters = useSetAtom(sessionListFiltersAtom);
  const [isCreating, setCreating] = useState(false);
  // Takes undefined because a click is reported by slug, and the search for that slug may find no
  // project; then nothing moves.
  const showSessions = (projectId: string | undefined) => {
    if (!projectId) return;
    // Starting from NO_FILTERS drops what was set before. For project p1 the map holds the one
    // entry p1 to include, so earlier filters cannot hide its sessions.
    setFilters({ ...NO_FILTERS, projects: new Map([[projectId, 'include']]) });
    navigate(routes.view.allSessions());
  };
  // Closes the dialog first, then asks. Errors are caught here because the caller discards the
  // promise, and they would otherwise go unhandled.
  const create = async (name: string) => {
    setCreating(false);
    try {
      if (workspaceId) await bridge().createProject(workspaceId, { name });
    } catch (error) {
      toast.failure(error);
    }
  };
  // Stands after the hooks, since React needs them called in the same order on each draw.
  if (!workspaceId) return null;
  return (
    <>
      <PanelHeader
        leadingAction={leadingAction}
        title={t('sidebar.allProjects')}
        actions={
          <IconButton label={t('projectsList.addProject')} onClick={() => setCreating(true)}>
            <Plus />
          </IconButton>
        }
      />
      <ProjectsListPanel
        projects={projects}
        workspaceId={workspaceId}
        selectedProjectSlug={null}
        onProjectClick={(slug) => showSessions(projects.find(({ config }) => config.slug === slug)?.config.id)}
        onAddProject={() => setCreating(true)}
        onJumpToSessions={showSessions}
      />
      <CreateProjectDialog
        open={isCreating}
        onCancel={() => setCreating(false)}
        onSubmit={(name) => void create(name)}
      />
    </>
  );
}

/**
 * A subpage is marked only while the navigation state is itself in settings; otherwise the list
 * stands without a selection.
 */
function Settings({ leadingAction }: { leadingAction: ReactNode }) {
  const t = useT();
  const { state, navigate } = useNavigation();
  return (
    <>
      <PanelHeader leadingAction={leadingAction} title={t('sidebar.settings')} />
      <SettingsSubpageList
        selectedSubpage={state.navigator === 'settings' ? state.subpage : null}
        onSelectSubpage={(page) => navigate(routes.view.settings(page))}
      />
    </>
  );
}
