/** Tells an agent runtime that works for one execution at a time in which zone that is meant. */
export const WORK_IN_TIME_ZONE_METHOD = "corvane/time-zone/work-in";
