/** What an agent asks its client to do with the user's automations. */
export const CORVANE_CREATE_AUTOMATION_METHOD = "corvane/session/create_automation";
/** Which connectors of colleagues it would use, for its user to agree to. */
export const CORVANE_AUTOMATION_CONNECTORS_METHOD = "corvane/session/list_automation_connectors";
export const CORVANE_MANAGE_AUTOMATION_METHOD = "corvane/session/manage_automation";
