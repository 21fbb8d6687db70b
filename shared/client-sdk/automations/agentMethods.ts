/** What an agent asks its client to do with the user's automations. */
export const CORVANE_CREATE_AUTOMATION_METHOD = "corvane/session/create_automation";
export const CORVANE_MANAGE_AUTOMATION_METHOD = "corvane/session/manage_automation";
