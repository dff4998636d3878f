/** Turns an answer of the assistant into safe HTML. All text is escaped first; only what is written here becomes markup. */
import { escapeHtml } from "@/core/format/html";

/** Web addresses only, never scripts or data. */
function safeAddress(text: string): string {
  // The text arrives escaped, so the entities are undone before parsing; otherwise `?a=1&amp;b=2`
  // would carry `amp;` into the query. The result is escaped again because it goes into an
  // attribute.
  const plain = text
    .replace(/&amp;/g, "&")
    .replace(/&quot;/g, '"')
    .replace(/&#39;/g, "'");
  const url = URL.parse(plain);
  return url && /^https?:$/.test(url.protocol) ? escapeHtml(url.href) : "";
}

/**
 * Both arguments must be escaped already, since nothing is escaped here.
 */
const link = (address: string, text: string) =>
  `<a href="${address}" target="_blank" rel="noopener noreferrer">${text}</a>`;

/**
 * After escaping, finished pieces such as code and links move into `kept`, and a numbered marker
 * takes their place, so later patterns cannot change them. The order matters: code goes before
 * links and emphasis, and double signs go before single ones, or `**a**` would be read as emphasis
 * around `*a`.
 */
export function renderInlineMarkdown(text: string): string {
  const kept: string[] = [];
  const aside = (html: string) => `@@INLINE${kept.push(html) - 1}@@`;
  // Markers that stand in the text itself are broken up, so that nothing is put in for them.
  const result = escapeHtml(text)
    .replace(/@@INLINE(\d+)@@/g, "@@ INLINE$1@@")
    .replace(/\\([*_`[\]])/g, (_, sign: string) => aside(sign))
    .replace(/`([^`]+)`/g, (_, code: string) => aside(`<code class="ai-inline-code">${code}</code>`))
    .replace(/\[([^\]]+)\]\(([^)\s]+)\)/g, (_, label: string, target: string) => {
      // A target with `@@` may hold a marker, whose HTML would end up inside the `href`, so only
      // the label remains. Markers in the label are filled in here, because the last pass does not
      // look inside kept pieces.
      const address = target.includes("@@") ? "" : safeAddress(target);
      return address
        ? aside(
            link(
              address,
              label.replace(/@@INLINE(\d+)@@/g, (_mark, index: string) => kept[Number(index)] ?? ""),
            ),
          )
        : label;
    })
    // An address ends where a marker begins.
    .replace(
      /(^|[^\w@/])(https?:\/\/(?:(?!@@|&lt;|&gt;|&quot;)[^\s<>"'])+)/g,
      (whole, before: string, target: string) => {
        const bare = target.replace(/[.,;:!?)]+$/, "");
        const address = safeAddress(bare);
        return address ? before + aside(link(address, bare)) + target.slice(bare.length) : whole;
      },
    )
    .replace(/\*\*(.+?)\*\*/g, "<strong>$1</strong>")
    .replace(/(^|[^A-Za-z0-9_])__(.+?)__(?![A-Za-z0-9_])/g, "$1<strong>$2</strong>")
    .replace(/\*(.+?)\*/g, "<em>$1</em>")
    .replace(/(^|[^A-Za-z0-9_])_([^_\s][^_]*?)_(?![A-Za-z0-9_])/g, "$1<em>$2</em>");
  // Put the pieces back in one pass, so that markers within them are not replaced.
  return result.replace(/@@INLINE(\d+)@@/g, (_, index: string) => kept[Number(index)] ?? "");
}

export function renderKpiBlock(text: string): string {
  const cards = text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean)
    .map((line) => {
      // `Hoje | R$ 10` gives a label and a value; the missing third part becomes an empty string
      // and draws no sub-line. Parts after the third are dropped.
      const [label = "", value = "", sub = ""] = line.split("|").map((part) => renderInlineMarkdown(part.trim()));
      return `<div class="ai-kpi"><span class="ai-kpi__label">${label}</span><span class="ai-kpi__value">${value}</span>${sub && `<span class="ai-kpi__sub">${sub}</span>`}</div>`;
    });
  return `<div class="ai-kpis">${cards.join("")}</div>`;
}

export interface DocumentReference {
  document_type: string;
  id: string;
  access_key: string;
  title?: string;
  subtitle?: string;
}

type AnswerBlock =
  | { kind: "html"; html: string }
  | { kind: "table"; html: string }
  | { kind: "documento"; reference: DocumentReference };

const isRow = (line: string) => /^\s*\|.*\|\s*$/.test(line);
/**
 * Without the slice, the outer pipes of `| 1 | 2 |` would add an empty cell at either end.
 */
const cellsOf = (line: string) =>
  line
    .trim()
    .slice(1, -1)
    .split("|")
    .map((cell) => renderInlineMarkdown(cell.trim()));

/**
 * Takes `R$ 10`, `-5,00` and `12%`. The cell is rendered already, so a bold amount does not match,
 * and neither does a cell missing from a short row.
 */
const isAmount = (cell = "") => /^(R\$\s*)?-?\d[\d.,]*%?$/.test(cell);

function tableHtml(lines: string[]): string {
  // Drops the `| --- | --- |` line; the first line left is the heading.
  const [head, ...rows] = lines.filter((line) => !/^[\s|:-]+$/.test(line));
  // Only the body decides whether a column is numeric. The length is checked below because `every`
  // also holds for an empty list.
  const cells = rows.map(cellsOf);
  // Amounts stand below each other, with their heading.
  const isNumeric = (column: number) => cells.length > 0 && cells.every((row) => isAmount(row[column]));
  const row = (line: string, tag: string) =>
    `<tr>${cellsOf(line)
      .map((cell, column) => `<${tag}${isNumeric(column) ? ' class="is-number"' : ""}>${cell}</${tag}>`)
      .join("")}</tr>`;
  return `<table><thead>${row(head ?? "||", "th")}</thead><tbody>${rows.map((line) => row(line, "td")).join("")}</tbody></table>`;
}

function fenced(kind: string, text: string): AnswerBlock {
  if (kind === "kpi") return { kind: "html", html: renderKpiBlock(text) };
  if (kind === "documento") {
    // The catch also covers the JSON text `null`, whose `id` cannot be read. Without an `id` the
    // block is shown as code, too.
    try {
      const reference = JSON.parse(text) as DocumentReference;
      if (reference.id) return { kind: "documento", reference };
    } catch {
      // Not JSON, or only half of it has arrived: show the text as it is.
    }
  }
  return { kind: "html", html: `<pre><code>${escapeHtml(text)}</code></pre>` };
}

/** Paragraphs, lists, headings and quotes between tables and fenced blocks. */
export function answerBlocks(text: string): AnswerBlock[] {
  const blocks: AnswerBlock[] = [];
  const lines = text.split(/\r?\n/);
  let html: string[] = [];
  const flush = () => {
    if (html.length) blocks.push({ kind: "html", html: html.join("") });
    html = [];
  };
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at];
    // A fence without a word gives an empty `kind`; only a line that is no opening fence gives
    // undefined.
    const [, kind] = /^```(\w*)\s*$/.exec(line) ?? [];
    // Moves the loop's own index over the lines that belong, then one step back, so that the
    // loop's `at++` lands on the first line not taken.
    const take = (belongs: (one: string) => boolean): string[] => {
      const taken: string[] = [];
      while (at < lines.length && belongs(lines[at])) taken.push(lines[at++]);
      at--;
      return taken;
    };
    if (kind !== undefined) {
      // Steps over the opening fence, and after the content onto the closing one. If that has not
      // arrived yet, the block takes the rest of the text.
      at++;
      const content = take((one) => !one.startsWith("```"));
      at++;
      // What was gathered so far must go in first, or the blocks would lose their order.
      flush();
      blocks.push(fenced(kind, content.join("\n")));
    } else if (isRow(line)) {
      const rows = take(isRow);
      flush();
      blocks.push({ kind: "table", html: tableHtml(rows) });
    } else if (/^\s*[-*]\s+/.test(line)) {
      html.push(
        `<ul>${take((one) => /^\s*[-*]\s+/.test(one))
          .map((one) => `<li>${renderInlineMarkdown(one.replace(/^\s*[-*]\s+/, ""))}</li>`)
          .join("")}</ul>`,
      );
    } else if (/^\s*\d+[.)]\s+/.test(line)) {
      html.push(
        `<ol>${take((one) => /^\s*\d+[.)]\s+/.test(one))
          .map((one) => `<li>${renderInlineMarkdown(one.replace(/^\s*\d+[.)]\s+/, ""))}</li>`)
          .join("")}</ol>`,
      );
    } else if (/^#{1,4}\s/.test(line)) html.push(`<h4>${renderInlineMarkdown(line.replace(/^#+\s/, ""))}</h4>`);
    else if (line.startsWith(">"))
      html.push(
        `<blockquote>${take((one) => one.startsWith(">"))
          .map((one) => renderInlineMarkdown(one.replace(/^>\s?/, "")))
          .join("<br>")}</blockquote>`,
      );
    else if (line.trim()) html.push(`<p>${renderInlineMarkdown(line)}</p>`);
  }
  flush();
  return blocks;
}
