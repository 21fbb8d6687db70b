/*
 * Turns the icon names that a structured view may use into Lucide components and draws them as
 * decoration in the ink of a tone. The table is keyed by the catalog's own name type, so a name
 * added there without an entry here fails to type-check. `ViewIcon` looks the component up, gets
 * its colour class from `toneInk` and hands both to `decorativeIcon`; the registry offers it as
 * the `Icon` element.
 */
import type { JsonRenderIconName, JsonRenderProps } from "@corvane/client-sdk/structuredViews/catalog.ts";
import Activity from "lucide-react/icons/activity";
import ArrowRight from "lucide-react/icons/arrow-right";
import Bell from "lucide-react/icons/bell";
import BookOpen from "lucide-react/icons/book-open";
import Bot from "lucide-react/icons/bot";
import Briefcase from "lucide-react/icons/briefcase";
import Building2 from "lucide-react/icons/building-2";
import CalendarDays from "lucide-react/icons/calendar-days";
import ChartColumn from "lucide-react/icons/chart-column";
import CircleAlert from "lucide-react/icons/circle-alert";
import CircleCheck from "lucide-react/icons/circle-check";
import Clock from "lucide-react/icons/clock";
import CloudSun from "lucide-react/icons/cloud-sun";
import Code from "lucide-react/icons/code";
import FileText from "lucide-react/icons/file-text";
import Flag from "lucide-react/icons/flag";
import GitCompareArrows from "lucide-react/icons/git-compare-arrows";
import Globe from "lucide-react/icons/globe";
import Layers from "lucide-react/icons/layers";
import Lightbulb from "lucide-react/icons/lightbulb";
import ListChecks from "lucide-react/icons/list-checks";
import MapPin from "lucide-react/icons/map-pin";
import MessageSquare from "lucide-react/icons/message-square";
import Newspaper from "lucide-react/icons/newspaper";
import Rocket from "lucide-react/icons/rocket";
import Scale from "lucide-react/icons/scale";
import ShieldCheck from "lucide-react/icons/shield-check";
import Sparkles from "lucide-react/icons/sparkles";
import Target from "lucide-react/icons/target";
import TrendingUp from "lucide-react/icons/trending-up";
import Users from "lucide-react/icons/users";
import Wrench from "lucide-react/icons/wrench";
import { decorativeIcon, type Icon } from "../components/icon.tsx";
import { toneInk } from "./tones.ts";

/**
 * The shorthand makes the local import name the key, so an import has to be spelled exactly as the
 * catalog spells the icon.
 */
const icons: Readonly<Record<JsonRenderIconName, Icon>> = {
  Activity,
  ArrowRight,
  Bell,
  BookOpen,
  Bot,
  Briefcase,
  Building2,
  CalendarDays,
  ChartColumn,
  CircleAlert,
  CircleCheck,
  Clock,
  CloudSun,
  Code,
  FileText,
  Flag,
  GitCompareArrows,
  Globe,
  Layers,
  Lightbulb,
  ListChecks,
  MapPin,
  MessageSquare,
  Newspaper,
  Rocket,
  Scale,
  ShieldCheck,
  Sparkles,
  Target,
  TrendingUp,
  Users,
  Wrench,
};

/**
 * Without a name nothing is drawn, so callers may pass optional properties straight through. A
 * missing tone ends in the `text-muted` fallback of `toneInk`, while "red" gives
 * `text-danger-ink`.
 */
export const ViewIcon = ({ name, tone }: Partial<JsonRenderProps<"Icon">>) =>
  name ? decorativeIcon(icons[name], toneInk(tone)) : null;
