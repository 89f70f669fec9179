// biome-ignore-all format: written by `npm run texts` from locales/en.json
/** Every text key with the values that its text needs. */
export interface Texts {
  'auth.delete': null;
  'auth.deleteConversation': null;
  'auth.deleteConversationDetail': null;
  'auth.deleteConversationQuestion': { name: string | number };
  'auth.logOut': null;
  'auth.logOutDetail': null;
  'auth.logOutQuestion': null;
  'chat.filesCount': { count: number };
  'common.cancel': null;
  'common.ok': null;
  'common.save': null;
  'fileDialog.choose': null;
  'fileDialog.name': null;
  'fileDialog.openFolderTitle': null;
  'fileDialog.openTitle': null;
  'fileDialog.path': null;
  'fileDialog.replace': null;
  'fileDialog.replaceQuestion': { name: string | number };
  'fileDialog.saveTitle': null;
  'mode.allow-all': null;
  'mode.ask': null;
  'mode.guarded': null;
  'mode.safe': null;
  'session.emptyHint': null;
  'status.backlog': null;
  'status.cancelled': null;
  'status.done': null;
  'status.needs-review': null;
  'status.todo': null;
  'thinking.high': null;
  'thinking.highDesc': null;
  'thinking.low': null;
  'thinking.lowDesc': null;
  'thinking.max': null;
  'thinking.maxDesc': null;
  'thinking.medium': null;
  'thinking.mediumDesc': null;
  'thinking.off': null;
  'thinking.offDesc': null;
  'thinking.xhigh': null;
  'thinking.xhighDesc': null;
}
