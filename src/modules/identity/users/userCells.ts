/*
 * Builds the HTML of two columns of the user list, the name with its avatar and the membership
 * status, as plain strings. userCellHtml picks the builder by column key and answers undefined for
 * any other column. Name, email and picture address pass through escapeHtml on their way into the
 * markup, because the strings are meant to be parsed as HTML.
 */
import type { UserJson, UserOrgJson } from "#schema/user/user_pb.js";
import { initials, pictureAddress } from "@/core/kit/media/picture";
import { userStatusBadgeHtml } from "@/modules/identity/userStatus";
import { formatDatetime } from "@/core/format/dates";
import { escapeHtml } from "@/core/format/html";

/**
 * Adds a second spelling of the join date, so rows with join_time are accepted beside those with
 * joinTime.
 */
interface UserRow extends UserJson {
  org?: UserOrgJson & { join_time?: string };
}

const circle = "width:36px;height:36px;border-radius:50%;flex:none";
const cut = "overflow:hidden;text-overflow:ellipsis;white-space:nowrap";
const dimmed = "color:var(--text-muted);font-size:12px";

function avatarHtml({ avatarLink, name }: UserRow): string {
  const picture = pictureAddress(avatarLink);
  if (picture) return `<img src="${escapeHtml(picture)}" alt="" style="${circle};object-fit:cover">`;
  const colors = "background:var(--accent-soft);color:var(--accent-strong);font-weight:600";
  return `<span style="${circle};${colors};display:inline-grid;place-content:center">${escapeHtml(initials(name))}</span>`;
}

function nameHtml(row: UserRow): string {
  const lines = `<b style="${cut}">${escapeHtml(row.name)}</b><span style="${cut};${dimmed}">${escapeHtml(row.email)}</span>`;
  // The min-width of 0 lets the text shrink below its natural width; without it the ellipsis in
  // the lines would not appear.
  const text = `<span style="display:grid;min-width:0;line-height:1.3">${lines}</span>`;
  return `<span style="display:flex;align-items:center;gap:8px;min-width:0">${avatarHtml(row)}${text}</span>`;
}

function statusHtml({ org }: UserRow): string {
  const badge = org?.status ? userStatusBadgeHtml(org.status) : "";
  // joinTime wins, and join_time counts only where the other is null or undefined. An empty result
  // drops the whole line.
  const joined = formatDatetime(org?.joinTime ?? org?.join_time, "DD/MM/YYYY");
  const line = joined ? `<span style="${dimmed}">Ingressou em: ${joined}</span>` : "";
  return `<span style="display:inline-grid;justify-items:start;gap:2px;line-height:1.3">${badge}${line}</span>`;
}

/** The cells of the user list that show more than a value. */
export function userCellHtml(column: string, row: UserRow): string | undefined {
  if (column === "name") return nameHtml(row);
  if (column === "org.status") return statusHtml(row);
  return undefined;
}
