/*
 * Finds the icon for the key of a component, so that each place that draws the component shows the
 * same one. The table is built once when the module loads and is only read through the lookup at
 * the end. Within this module File is the imported icon and not the browser's class of that name.
 */
import Bot from "lucide-react/icons/bot";
import CirclePlay from "lucide-react/icons/circle-play";
import CircleQuestionMark from "lucide-react/icons/circle-question-mark";
import Database from "lucide-react/icons/database";
import File from "lucide-react/icons/file";
import FileOutput from "lucide-react/icons/file-output";
import FileText from "lucide-react/icons/file-text";
import Flag from "lucide-react/icons/flag";
import FlaskConical from "lucide-react/icons/flask-conical";
import Globe from "lucide-react/icons/globe";
import Group from "lucide-react/icons/group";
import IdCard from "lucide-react/icons/id-card";
import Library from "lucide-react/icons/library";
import Merge from "lucide-react/icons/merge";
import Plug from "lucide-react/icons/plug";
import Repeat from "lucide-react/icons/repeat";
import ScanText from "lucide-react/icons/scan-text";
import Search from "lucide-react/icons/search";
import Sparkles from "lucide-react/icons/sparkles";
import Split from "lucide-react/icons/split";
import StickyNote from "lucide-react/icons/sticky-note";
import TextCursorInput from "lucide-react/icons/text-cursor-input";
import User from "lucide-react/icons/user";
import UserSearch from "lucide-react/icons/user-search";
import Users from "lucide-react/icons/users";
import Webhook from "lucide-react/icons/webhook";
import Workflow from "lucide-react/icons/workflow";
import Wrench from "lucide-react/icons/wrench";
import type { Icon } from "../components/icon.tsx";

/**
 * Keys are matched whole and with their case: "native.llm" gives Sparkles, while "llm" or
 * "native.LLM" falls through to the question mark. A Map holds only the entries listed, so a key
 * such as "constructor" falls through as well, where a plain object would hand back an inherited
 * member. A component that is added without an entry here still draws, with the question mark.
 */
const icons = new Map<string, Icon>([
  ["native.ai-worker", Bot],
  ["native.condition", Split],
  ["native.digital-employee", IdCard],
  ["native.document-extractor", ScanText],
  ["native.end", Flag],
  ["native.file", File],
  ["native.group", Group],
  ["native.http-request", Globe],
  ["native.join", Merge],
  ["native.knowledge", Library],
  ["native.llm", Sparkles],
  ["native.loop", Repeat],
  ["native.mcp-call", Plug],
  ["native.mcp-tools", Wrench],
  ["native.member", User],
  ["native.member-info", UserSearch],
  ["native.mock-data", FlaskConical],
  ["native.note", StickyNote],
  ["native.orchestration", Workflow],
  ["native.output", FileOutput],
  ["native.sql-database", Database],
  ["native.squad", Users],
  ["native.start", CirclePlay],
  ["native.user-input", TextCursorInput],
  ["native.web-crawler", FileText],
  ["native.web-search", Search],
  ["native.webhook", Webhook],
]);

/** The same on the canvas, in the palette, in panels and in variables. */
export const componentIcon = (componentKey: string): Icon => icons.get(componentKey) ?? CircleQuestionMark;
