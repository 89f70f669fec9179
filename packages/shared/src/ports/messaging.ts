/** Chat platforms through which sessions can be followed. */
export interface MessagingPort {
  /** Binds the session to the chat topic of that name; a failure is logged there and never thrown. */
  bindAutomationSession(binding: { workspaceId: string; sessionId: string; topicName: string }): Promise<void>;
}

export const noMessaging: MessagingPort = {
  bindAutomationSession: async () => {},
};
