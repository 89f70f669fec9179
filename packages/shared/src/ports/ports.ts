/*
 * Gathers the subsystem interfaces into one record and builds a record for an application without
 * them. Absence differs by port: `noMessaging` does nothing, `noOmni` throws when an agent is
 * created, and `noBrowserPanes` has no members, so callers must test for those before use.
 */
import { type AutomationsPort, noAutomations } from './automations.ts';
import { type BrowserPanesPort, noBrowserPanes } from './browser-panes.ts';
import { type DecisionsPort, noDecisions } from './decisions.ts';
import { type InterceptorPort, noInterceptor } from './interceptor.ts';
import { type MessagingPort, noMessaging } from './messaging.ts';
import { noOmni, type OmniPort } from './omni.ts';
import { noPages, type PagesPort } from './pages.ts';
import { createNoSessionTools, type SessionToolsPort } from './session-tools.ts';
import { noSignIns, type SignInsPort } from './sign-ins.ts';
import { noSkills, type SkillsPort } from './skills.ts';
import { noSources, type SourcesPort } from './sources.ts';
import { noTasks, type TasksPort } from './tasks.ts';

/** The subsystems that agents, sessions and handlers reach through an interface instead of an import. */
export interface Ports {
  sessionTools: SessionToolsPort;
  sources: SourcesPort;
  signIns: SignInsPort;
  omni: OmniPort;
  interceptor: InterceptorPort;
  automations: AutomationsPort;
  pages: PagesPort;
  decisions: DecisionsPort;
  tasks: TasksPort;
  skills: SkillsPort;
  messaging: MessagingPort;
  browserPanes: BrowserPanesPort;
}

/** Ports of an application in which none of these subsystems exists. */
export function createAbsentPorts(): Ports {
  // Session tools are built anew at each call because they hold a map of callbacks per session;
  // two records thus never mix their callbacks. The other ports are module constants, shared by
  // all records.
  return {
    sessionTools: createNoSessionTools(),
    sources: noSources,
    signIns: noSignIns,
    omni: noOmni,
    interceptor: noInterceptor,
    automations: noAutomations,
    pages: noPages,
    decisions: noDecisions,
    tasks: noTasks,
    skills: noSkills,
    messaging: noMessaging,
    browserPanes: noBrowserPanes,
  };
}
