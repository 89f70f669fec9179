/*
 * Turns a panel's route into its content: a chat with its menu, a page of settings or the release
 * notes. The route string is the only input, so equal strings let memo skip the draw.
 */
import { memo } from 'react';
import { ChatDisplay } from '../../chat/display/ChatDisplay.tsx';
import { SettingsPage } from '../../settings/SettingsPage.tsx';
import { parseRoute } from '../navigation/routes.ts';
import { SessionMenuButton } from './SessionMenuButton.tsx';
import { WhatsNew } from './WhatsNew.tsx';

/** What a panel shows for its route. Columns change their width without drawing it anew. */
export const PanelContent = memo(function PanelContent({ route }: { route: string }) {
  const state = parseRoute(route);
  switch (state.navigator) {
    case 'sessions':
      // A sessions route may name just a list; its panel then stays empty.
      if (!state.details) return null;
      return (
        <ChatDisplay
          sessionId={state.details.sessionId}
          menu={<SessionMenuButton sessionId={state.details.sessionId} />}
        />
      );
    case 'settings':
      // Settings without a subpage open on the app page.
      return <SettingsPage subpage={state.subpage ?? 'app'} />;
    case 'whatsNew':
      return <WhatsNew />;
    default:
      return null;
  }
});
