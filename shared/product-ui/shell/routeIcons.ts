/*
 * Finds the icon for a route in two steps: `productRouteLabelKey` turns the route into a label
 * key, and the `icons` table turns that key into a Lucide component. Routes that share a label key
 * therefore share an icon as well. AllTabsMenu.tsx asks for one for each tab it lists.
 */
import { productRouteLabelKey, type RouteLabelKey } from "@corvane/client-sdk/navigation/routeLabels.ts";
import Activity from "lucide-react/icons/activity";
import Bell from "lucide-react/icons/bell";
import BookOpen from "lucide-react/icons/book-open";
import Bot from "lucide-react/icons/bot";
import Boxes from "lucide-react/icons/boxes";
import ChartColumn from "lucide-react/icons/chart-column";
import CircleDot from "lucide-react/icons/circle-dot";
import ContactRound from "lucide-react/icons/contact-round";
import CreditCard from "lucide-react/icons/credit-card";
import File from "lucide-react/icons/file";
import FolderKanban from "lucide-react/icons/folder-kanban";
import Inbox from "lucide-react/icons/inbox";
import ListTodo from "lucide-react/icons/list-todo";
import MessageCircle from "lucide-react/icons/message-circle";
import MessageSquareHeart from "lucide-react/icons/message-square-heart";
import MessagesSquare from "lucide-react/icons/messages-square";
import Mic from "lucide-react/icons/mic";
import Network from "lucide-react/icons/network";
import NotebookPen from "lucide-react/icons/notebook-pen";
import Paperclip from "lucide-react/icons/paperclip";
import Play from "lucide-react/icons/play";
import Plug from "lucide-react/icons/plug";
import Puzzle from "lucide-react/icons/puzzle";
import Search from "lucide-react/icons/search";
import Server from "lucide-react/icons/server";
import Settings from "lucide-react/icons/settings";
import Sparkles from "lucide-react/icons/sparkles";
import Sun from "lucide-react/icons/sun";
import TrendingUp from "lucide-react/icons/trending-up";
import Users from "lucide-react/icons/users";
import Workflow from "lucide-react/icons/workflow";
import Zap from "lucide-react/icons/zap";
import type { Icon } from "../components/icon.tsx";

/**
 * The `Record` type demands an entry for each `RouteLabelKey`: a new key without an icon, or a
 * misspelt one, fails the type check. That is why the lookup below needs a fallback only for a
 * missing key. The values are components and not elements, so whoever draws one chooses its size
 * and colour.
 */
const icons: Record<RouteLabelKey, Icon> = {
  "feedback.action.open": MessageSquareHeart,
  "nav.agents": Bot,
  "nav.attachment": Paperclip,
  "nav.autopilots": Zap,
  "nav.billing": CreditCard,
  "nav.connectors": Plug,
  "nav.digitalEmployees": ContactRound,
  "nav.directChat": MessageCircle,
  "nav.externalTodos": ListTodo,
  "nav.groupChat": MessagesSquare,
  "nav.home": Sun,
  "nav.knowledge": BookOpen,
  "nav.meetings": Mic,
  "nav.members": Users,
  "nav.myWork": Inbox,
  "nav.notifications": Bell,
  "nav.orchestrations": Workflow,
  "nav.organizations": Network,
  "nav.projects": FolderKanban,
  "nav.runs": Play,
  "nav.runtimes": Server,
  "nav.search": Search,
  "nav.settings": Settings,
  "nav.skills": Puzzle,
  "nav.squads": Boxes,
  "nav.usage": ChartColumn,
  "nav.valueFlows": TrendingUp,
  "nav.wiki": NotebookPen,
  "nav.workbench": Sparkles,
  "nav.workItem": CircleDot,
  "nav.workspaceTaskMonitor": Activity,
};

/**
 * Takes the route itself, not a label key. A route whose key is "nav.runs" gets `Play`, for
 * example.
 */
export function routeIcon(route: string): Icon {
  const key = productRouteLabelKey(route);
  // A route without a label key gets the plain `File`, so callers have a component to draw in
  // either case.
  return key ? icons[key] : File;
}
