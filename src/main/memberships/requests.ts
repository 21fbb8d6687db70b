import { membershipsRequests } from "../../shared/requests/memberships.ts";
import { requestRows } from "../requestRows.ts";

export const membershipsRows = requestRows(membershipsRequests, "memberships");
