/*
 * Draws the companion's memory settings while the home context has a memory source, and nothing
 * otherwise. The diary is handed in as an element when its own source is there.
 */
import { CompanionMemorySettings } from "../../digitalCompanion/memory/CompanionMemorySettings.tsx";
import { useTodayHome } from "../context.ts";
import { Diary } from "../diary/Diary.tsx";

/** What the companion knows about the member. */
export function MemorySection() {
  const { memorySource, diarySource } = useTodayHome();
  return (
    memorySource && (
      <div className="max-w-200 pt-4">
        <CompanionMemorySettings
          source={memorySource}
          diary={diarySource && <Diary source={diarySource} />}
        />
      </div>
    )
  );
}
