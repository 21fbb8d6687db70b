/** The queries that several parts of the home page share. */
export const REMINDERS_KEY = ["today", "reminders"] as const;
export const SCHEDULE_KEY = ["today", "schedule"] as const;
export const TASKS_KEY = ["today", "tasks"] as const;
export const MOMENTS_KEY = ["today", "moments"] as const;
/** The posts themselves, which change with every reaction. */
export const MOMENT_POSTS_KEY = [...MOMENTS_KEY, "posts"] as const;
/** What is loaded for a post by itself. */
export const momentDetailKey = (postId: string, ...detail: readonly unknown[]) =>
  [...MOMENTS_KEY, "detail", postId, ...detail] as const;
export const BRIEF_KEY = ["today", "brief"] as const;
export const TODOS_KEY = ["today", "todos"] as const;
