import DOMPurify from "dompurify";
import { iconClass } from "@/core/kit/icons";

const ESCAPES: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&#39;" };

export const escapeHtml = (text: unknown): string =>
  String(text ?? "").replace(/[&<>"']/g, (character) => ESCAPES[character]);

/**
 * Markup without scripts, event handlers and script addresses: the one way by which data becomes HTML. Style sheets
 * go too, because they would reach beyond their own place; `style` attributes stay.
 */
export const sanitizeHtml = (html?: string | null): string =>
  DOMPurify.sanitize(html ?? "", { FORBID_TAGS: ["style"] });

const ATTRIBUTE = String.raw`\s+(?:class|title|role|tabindex|style|alt|loading|data-[a-z-]+|aria-[a-z-]+)(?:="[^"<>]*")?`;
const ADDRESS = String.raw`\s+src="(?:https?:/)?/[^"<>]*"`;
/** Text and a few safe tags, as most cells have them. */
const HARMLESS = new RegExp(
  `^(?:[^<]|</?(?:a|b|br|em|i|small|span|strong)(?:${ATTRIBUTE})*\\s*>|<img(?:${ATTRIBUTE}|${ADDRESS})*\\s*>)*$`,
);

export function setCellHtml(element: Element, html?: string | null): void {
  // Skip the sanitiser for harmless markup: for hundreds of cells it would take longer than drawing them.
  element.innerHTML = HARMLESS.test(html ?? "") ? (html ?? "") : sanitizeHtml(html);
}

export type BadgeKind = "default" | "primary" | "info" | "success" | "warning" | "danger" | "pending";

/** A badge for a grid cell. `icon` is an icon's name or class; `trailingHtml` is markup that follows the text. */
export function statusBadgeHtml(
  text: unknown,
  kind: BadgeKind = "default",
  icon: string | false = false,
  trailingHtml = "",
): string {
  const mark = icon ? `<i class="${escapeHtml(iconClass(icon))}" aria-hidden="true"></i>` : "";
  return `<span class="status-badge status-badge--${escapeHtml(kind)}">${mark}${escapeHtml(text)}${trailingHtml}</span>`;
}

/** A link in a grid cell; a click reaches the screen with the action and the id. */
export const recordLinkHtml = (text: unknown, id: unknown, action: string): string =>
  `<a class="record-link" role="button" tabindex="0" data-action="${escapeHtml(action)}" data-id="${escapeHtml(id)}">${escapeHtml(text)}</a>`;
