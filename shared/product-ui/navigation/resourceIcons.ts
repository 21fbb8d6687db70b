/*
 * Maps resource types to the icons of their pins.
 */
import CircleDot from "lucide-react/icons/circle-dot";
import { routeIcon } from "../shell/routeIcons.ts";

export const RESOURCE_ICONS = { WORK_ITEM: CircleDot, PROJECT: routeIcon("/projects") };
