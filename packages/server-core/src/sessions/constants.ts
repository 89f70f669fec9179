/** Longest time for which an approved administrator command needs no new approval. */
export const MAX_ADMIN_REMEMBER_MINUTES = 60;

export const MAX_ANNOTATIONS_PER_MESSAGE = 200;
/** Size of one annotation as JSON. */
export const MAX_ANNOTATION_JSON_BYTES = 32_768;

/** How long outside edits of a session's header are held back after this server changed the header itself. */
export const METADATA_WRITE_GUARD_MS = 5000;

/** Streamed text reaches windows at most this often. */
export const DELTA_BATCH_INTERVAL_MS = 50;

export const PLAN_APPROVAL_MESSAGE = 'Plan approved, please execute.';

export const BROWSER_TOOL_ICON_FILENAME = 'chrome.svg';

/** Entries of `omniSdkMessageToOrvikMessage`. */
export const OMNI_SDK_MESSAGE_ID_CACHE_LIMIT = 256;

/** An automation's session may start an automation, and so on, this many times. */
export const MAX_AUTOMATION_CHAIN_DEPTH = 3;

/** In a session's `meta` folder, like the next one. */
export const CLAUDE_TURN_ANCHORS_FILE = 'claude-turn-anchors.json';
export const OMNI_TURN_ANCHORS_FILE = 'omni-turn-anchors.json';
/** Of both files. */
export const TURN_ANCHORS_VERSION = 1;
