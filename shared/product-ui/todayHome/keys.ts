/** The queries that several parts of the home page share. */
export const REMINDERS_KEY = ["today", "reminders"] as const;
export const SCHEDULE_KEY = ["today", "schedule"] as const;
export const TASKS_KEY = ["today", "tasks"] as const;
export const MOMENTS_KEY = ["today", "moments"] as const;
export const TODOS_KEY = ["today", "todos"] as const;
