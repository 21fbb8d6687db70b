/**
 * One-way messages: what the host sends to windows and, where it says so, what pages
 * send to the host. A window that reloads misses what is sent meanwhile, so several of them carry
 * nothing and only make the page read the state again.
 */

// To the main window.
export const DESKTOP_NOTIFICATION_OPEN_CHANNEL = "shell:notification-open";
export const DESKTOP_DEEP_LINK_AVAILABLE_CHANNEL = "deepLinks:available";
export const DESKTOP_MANAGED_AUTHORIZATION_COMPLETED_CHANNEL = "connectors:authorization-completed";
export const DESKTOP_OSTREL_CLI_INSTALLATION_PROGRESS_CHANNEL =
  "productSettings:ostrel-cli-installation-progress";
export const DESKTOP_UPDATE_CHANGED_CHANNEL = "updates:changed";
export const DESKTOP_WINDOW_STATE_CHANGED_CHANNEL = "shell:window-state-changed";
export const DESKTOP_MANAGED_HOST_CHANGED_CHANNEL = "desktop-host:changed";
export const DESKTOP_AUTH_STATE_CHANGED_CHANNEL = "identity:state-changed";
export const DESKTOP_RUNTIME_IDENTITY_CHANGED_CHANNEL = "runtimeIdentity:changed";
export const DESKTOP_WORKFLOW_RECORDER_CONTROL_COMMAND_CHANNEL = "workflowRecorderControl:command-event";
export const DESKTOP_WORKFLOW_RECORDER_DESKTOP_CLICK_CHANNEL = "workflowRecorderControl:desktop-click";
/** The events that came together. */
export const DESKTOP_REALTIME_EVENTS_CHANNEL = "realtime:events";
/** All other messages. Also to the meeting window that holds the subscription, with its events. */
export const DESKTOP_REALTIME_MESSAGE_CHANNEL = "realtime:message";

// To every window.
export const DESKTOP_WORKBENCH_CHANGED_CHANNEL = "workbench:changed";
export const DESKTOP_WORKBENCH_HISTORY_DELTA_CHANNEL = "workbench:history-delta";
export const DESKTOP_DESENSITIZATION_CHANGED_CHANNEL = "desensitization:changed";
export const DESKTOP_DESENSITIZATION_STATUS_CHANGED_CHANNEL = "desensitization:status-changed";
export const DESKTOP_PERSONAL_WIKI_CHANGED_CHANNEL = "personalWiki:changed";
export const DESKTOP_ASSISTANT_CHANNELS_CHANGED_CHANNEL = "assistantChannels:changed";
export const DESKTOP_DIGITAL_COMPANION_CHANGED_CHANNEL = "digitalCompanion:changed";
export const DESKTOP_WORKFLOW_RECORDER_SPEECH_EVENT_CHANNEL = "workflowRecorder:speech-event";
export const DESKTOP_WORKFLOW_RECORDER_CONTROL_CHANGED_CHANNEL = "workflowRecorderControl:changed";

// To the one window that it concerns.
export const DESKTOP_SYSTEM_LOCALE_CHANGED_CHANNEL = "app:system-locale-changed";
export const DESKTOP_MANAGED_AUTHORIZATION_OPEN_FAILED_CHANNEL = "connectors:authorization-open-failed";
export const DESKTOP_PREVIEW_FRAME_FAILURE_CHANNEL = "preview:frame-failure";
export const DESKTOP_EXTERNAL_MARKDOWN_CLOSING_CHANNEL = "personalWiki:external-markdown-closing";
export const DESKTOP_EXTERNAL_MARKDOWN_OPEN_CHANNEL = "personalWiki:external-markdown-open";
export const DESKTOP_DIGITAL_COMPANION_CHAT_WINDOW_STATE_CHANGED_CHANNEL =
  "digitalCompanion:chat-window-state-changed";
export const DESKTOP_DIGITAL_COMPANION_PREVIEW_CHANGED_CHANNEL = "digitalCompanion:preview-changed";
export const DESKTOP_SHELL_COMMAND_CHANNEL = "shell:command";
export const DESKTOP_NAVIGATION_GESTURE_CHANNEL = "shell:navigation-gesture";

/** From the companion's page, which waits for the reply: whether the pet is being dragged. */
export const DESKTOP_DIGITAL_COMPANION_PET_DRAG_CHANNEL = "digitalCompanion:pet-drag";

/** From pages: the time zone in which the user is now. */
export const DESKTOP_TIME_ZONE_CHANNEL = "app:time-zone";

/** From pages: the text that the page event of this name carries, for the diagnostics log. */
export const DESKTOP_HOME_DIAGNOSTIC_CHANNEL = "diagnostics:home-operation";
export const DESKTOP_HOME_DIAGNOSTIC_EVENT = "corvane:home-diagnostic";

/**
 * To the main window while its developer tools are open: a copy of a host request, without its
 * credentials, which the page fetches under this scheme so that the tools show it.
 */
export const DESKTOP_NETWORK_DIAGNOSTIC_CHANNEL = "diagnostics:network-request";
export const DESKTOP_NETWORK_DIAGNOSTIC_SCHEME = "cvn-network";
