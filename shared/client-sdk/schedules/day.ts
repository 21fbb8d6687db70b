/** For models: such as "Thursday, 2026-12-31". They miscount weekdays. */
export function dayForModels(time: number, timeZone: string | undefined): string {
  const day = new Date(time);
  const weekday = day.toLocaleDateString("en-US", { timeZone, weekday: "long" });
  // In this locale it reads so.
  return `${weekday}, ${day.toLocaleDateString("sv-SE", { timeZone })}`;
}
