/*
 * Lets the member choose which notices are announced, set the quiet hours and limit the number a
 * day. These belong to one record behind `useSetting`. Above them, if the platform passes
 * `permissions`, a row tells about the operating system's permission; it has its own query and
 * does not wait for the record.
 */
import { Button } from "../../components/buttons/Button.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { SavedInput } from "../../components/forms/savedOnLeaving.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { TodayNoticePermissions, TodayPreferencesSource } from "./port.ts";
import { DailyLimitRow } from "./DailyLimitRow.tsx";
import { useSetting } from "./useSetting.ts";

/**
 * The categories that get a checkbox; each also forms the end of its label's translation key.
 */
const CATEGORIES = ["brief", "moment"] as const;
/**
 * Unlike the limits for moments, these include 0.
 */
const LIMITS = [0, 1, 3, 5, 10, 20, 50];

/**
 * Shown only when there is something to tell: not before the state is known, and not once it is
 * "granted". "denied" and "unsupported" get an explanation without a button, since only "default"
 * can still be asked for here.
 */
function Permission({ permissions }: { readonly permissions: TodayNoticePermissions }) {
  const t = useTranslate();
  const state = useQuery({ key: ["today", "noticePermission"], load: permissions.permission });
  // The answer is written straight into the query, so the row adapts without reading the
  // permission again: "granted" removes it, "denied" swaps the text and drops the button.
  const request = useMutation(async () => state.setData(await permissions.requestPermission()));
  if (state.data === undefined || state.data === "granted") return undefined;
  return (
    <SettingsRow
      label={t("todayHome.settings.permission")}
      description={t(`todayHome.settings.permission.${state.data}`)}
    >
      {state.data === "default" && (
        <Button busy={request.isPending} onClick={() => request.mutate()}>
          {t("todayHome.settings.allow")}
        </Button>
      )}
    </SettingsRow>
  );
}

interface NoticeSettingsProps {
  readonly source: TodayPreferencesSource;
  /**
   * `undefined` where there are no notices of the operating system to ask about; the row is then
   * left out.
   */
  readonly permissions: TodayNoticePermissions | undefined;
}

/** What the companion may announce of its own accord, and when it keeps quiet. */
export function NoticeSettings({ source, permissions }: NoticeSettingsProps) {
  const t = useTranslate();
  // The quiet hours use `save`, whose promise tells the input whether the write succeeded;
  // checkboxes and limit use `change`.
  const { query, change, save } = useSetting({
    key: ["today", "settings", "notices"],
    load: source.loadNotices,
    save: source.saveNotices,
    onChanged: source.onChanged,
  });
  // A ticked category is appended and an unticked one filtered out, so categories in the record
  // that have no checkbox here are preserved. Start and end of the quiet hours are saved
  // separately and not compared, so a span across midnight such as 22:00 to 07:00 can be entered.
  return (
    <SettingsSection title={t("todayHome.settings.notices")}>
      {permissions && <Permission permissions={permissions} />}
      <AsyncView query={query}>
        {({ categories, quietStart, quietEnd, dailyLimit }) => (
          <>
            <SettingsRow stacked label={t("todayHome.settings.announce")}>
              <div
                role="group"
                aria-label={t("todayHome.settings.announce")}
                className="flex flex-wrap gap-x-5 gap-y-1.5"
              >
                {CATEGORIES.map((category) => (
                  <Checkbox
                    key={category}
                    checked={categories.includes(category)}
                    onCheckedChange={(checked) =>
                      change({
                        categories: checked
                          ? [...categories, category]
                          : categories.filter((each) => each !== category),
                      })
                    }
                  >
                    {t(`todayHome.settings.category.${category}`)}
                  </Checkbox>
                ))}
              </div>
            </SettingsRow>
            <SettingsRow
              label={t("todayHome.settings.quiet")}
              description={t("todayHome.settings.quietHint")}
            >
              <SavedInput
                required
                type="time"
                className="min-w-0"
                value={quietStart}
                onSave={(time) => save({ quietStart: time })}
              />
              <span aria-hidden="true">–</span>
              <SavedInput
                required
                type="time"
                id={undefined}
                aria-label={t("todayHome.settings.quietEnd")}
                className="min-w-0"
                value={quietEnd}
                onSave={(time) => save({ quietEnd: time })}
              />
            </SettingsRow>
            <DailyLimitRow
              label={t("todayHome.settings.dailyNotices")}
              value={dailyLimit}
              limits={LIMITS}
              onChange={(next) => change({ dailyLimit: next })}
            />
          </>
        )}
      </AsyncView>
    </SettingsSection>
  );
}
