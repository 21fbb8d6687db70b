/** The window event after a form has created an automation or chosen a directory for one. */
export const AUTOMATION_CONFIGURATION_CHANGED = "corvane:automation-configuration-changed";
