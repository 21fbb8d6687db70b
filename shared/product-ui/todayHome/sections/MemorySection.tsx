import { CompanionMemorySettings } from "../../digitalCompanion/memory/CompanionMemorySettings.tsx";
import { useTodayHome } from "../context.ts";

/** What the companion knows about the member. */
export function MemorySection() {
  const { memorySource } = useTodayHome();
  return (
    memorySource && (
      <div className="max-w-200 pt-4">
        <CompanionMemorySettings source={memorySource} />
      </div>
    )
  );
}
