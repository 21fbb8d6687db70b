import { useTodayHome } from "../context.ts";

/** Who the companion is: its name, its figure and its manner. */
export const PartnerSection = () => <div className="max-w-200 pt-4">{useTodayHome().partnerSettings}</div>;
