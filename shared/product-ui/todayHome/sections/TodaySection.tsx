import { useTodayHome } from "../context.ts";

/** The front page. */
export function TodaySection() {
  const { briefSource } = useTodayHome();
  return <div className="pt-4">{briefSource && <briefSource.Cards />}</div>;
}
