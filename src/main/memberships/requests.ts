import { membershipsRequests } from "../../shared/memberships/requests.ts";
import { requestRows } from "../requestRows.ts";

export const membershipsRows = requestRows(membershipsRequests, "memberships");
