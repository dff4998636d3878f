/** Converts imported texts into clauses, paragraphs, items and tables. */
import type { LegalBlockJson } from "#schema/legaldocs/text_pb.js";
import { withoutCode } from "../../../src/core/format/markup.ts";
import { accented } from "../../core/accents.ts";
import { newId } from "../../core/records.ts";
import { plain } from "./texts.ts";

/** A paragraph of a file, with its formatting. */
export interface Piece {
  /**
   * Holds the markers `**`, `++` and `*` around formatted words if it was read from HTML. Empty
   * for a table.
   */
  text: string;
  /** Level of the heading; 1 is the highest. */
  heading?: number;
  /**
   * Set for the first paragraph of a list item only; later paragraphs of the same item are
   * ordinary text.
   */
  item?: boolean;
  /**
   * Cells of a table, row by row. Rows may differ in length.
   */
  rows?: string[][];
}

// --- HTML

const named: Record<string, string> = {
  nbsp: " ",
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
  ordm: "º",
  ordf: "ª",
  deg: "°",
  sect: "§",
  para: "¶",
  ndash: "–",
  mdash: "—",
  ldquo: "“",
  rdquo: "”",
  lsquo: "‘",
  rsquo: "’",
  bull: "•",
  middot: "·",
  hellip: "…",
  euro: "€",
  frac12: "½",
  sup2: "²",
  sup3: "³",
};
/**
 * Replaces numeric, accented and named entities. Names are looked up with their exact case, and an
 * unknown one stays in the text as it was written.
 */
const withCharacters = (text: string): string =>
  text.replace(
    /&(?:#(\d{1,7})|#x([\da-f]{1,6})|([a-z])(acute|grave|circ|tilde|uml|cedil)|([a-z]+\d?));/gi,
    (token, decimal?: string, hex?: string, letter?: string, accent?: string, name?: string) => {
      if (letter) return accented(letter, accent!);
      if (name) return named[name] ?? token;
      const code = decimal ? Number(decimal) : Number.parseInt(hex!, 16);
      // `fromCodePoint` throws above 0x10ffff, so such numbers, and zero, give no character at
      // all.
      return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : "";
    },
  );

/**
 * Copies the stretches between comments: "a<!--x-->b" gives "ab". A comment that is never closed
 * ends the search, and the rest of the page is kept instead of being lost.
 */
function withoutComments(html: string): string {
  let [result, place] = ["", 0];
  for (let from = html.indexOf("<!--"); from >= 0; from = html.indexOf("<!--", place)) {
    const end = html.indexOf("-->", from);
    if (end < 0) break;
    [result, place] = [result + html.slice(place, from), end + 3];
  }
  return result + html.slice(place);
}

const markers: Record<string, string> = { b: "**", strong: "**", u: "++", i: "*", em: "*" };
/**
 * Outermost marker first. Closing markers are written in reverse, so bold italic words become
 * `***tudo***`.
 */
const ORDER = ["**", "++", "*"];
/**
 * Tags that end a paragraph. Any other tag, such as span, lets the text run on.
 */
const BREAKS =
  /^(?:p|div|h[1-6]|ul|ol|li|table|tr|td|th|br|hr|blockquote|section|article|header|footer|address|pre|center|dl|dt|dd)$/;

/** Reads an HTML page from top to bottom. Only bold, italic and underlined formatting is kept. */
export function piecesOf(html: string): Piece[] {
  const pieces: Piece[] = [];
  // Counts the open tags per marker, so that closing a `<strong>` inside a `<b>` does not end the
  // bold text.
  const open = new Map<string, number>();
  let runs: { text: string; marks: string }[] = [];
  let [heading, item, table] = [0, false, 0];
  let rows: string[][] = [];

  // Empties `runs` into one line of text. Markers go directly around the words and spaces stay
  // outside: a bold "máquinas " becomes "**máquinas** ".
  const take = (): string => {
    const text = runs
      .map(({ text, marks }) => {
        const words = text.trim();
        const place = text.indexOf(words);
        // Headings and blank runs get no markers.
        const own = heading || !words ? [] : marks.split(" ").filter(Boolean);
        return `${text.slice(0, place)}${own.join("")}${words}${own.toReversed().join("")}${text.slice(place + words.length)}`;
      })
      .join("");
    runs = [];
    return text.replace(/\s+/g, " ").trim();
  };
  // Closes the current paragraph. Inside a table the text is added to the last cell, after a space
  // if the cell already has some; text before the first row is dropped.
  const end = () => {
    const text = take();
    if (!text) return;
    if (table) rows.at(-1)?.splice(-1, 1, [rows.at(-1)!.at(-1), text].filter(Boolean).join(" "));
    else pieces.push({ text, ...(heading ? { heading } : item ? { item } : {}) });
    item = false;
  };

  for (const [token] of withoutComments(withoutCode(html)).matchAll(/<[^<>]*>|[^<]+/g)) {
    const [, closing, tag = ""] = /^<(\/?)([a-z][a-z\d]*)/i.exec(token) ?? [];
    const name = tag.toLowerCase();
    if (!name) {
      // Tokens that start with "<" but have no tag name, such as a doctype, are not text.
      if (token.startsWith("<")) continue;
      const marks = ORDER.filter((marker) => open.get(marker)).join(" ");
      const text = withCharacters(token);
      const last = runs.at(-1);
      // Neighbours with the same formatting are joined, or markers would close and reopen in the
      // middle of a phrase.
      if (last?.marks === marks) last.text += text;
      else runs.push({ text, marks });
      continue;
    }
    const marker = markers[name];
    // A closing tag without an opening one must not push the count below zero, as the next opening
    // tag would then have no effect.
    if (marker) open.set(marker, Math.max(0, (open.get(marker) ?? 0) + (closing ? -1 : 1)));
    if (!BREAKS.test(name)) continue;
    // Must come before the state changes below: the text collected so far belongs to the heading,
    // item or cell that was open until this tag.
    end();
    if (/^h\d$/.test(name)) heading = closing ? 0 : Number(name[1]);
    else if (name === "li") item = !closing;
    else if (name === "table") {
      // Counts nested tables. Rows and cells are made at depth 1 only, so the text of an inner
      // table lands in the current cell of the outer one.
      table = Math.max(0, table + (closing ? -1 : 1));
      if (table || !closing) continue;
      const filled = rows.filter((cells) => cells.some(Boolean));
      // A table with a single column is only a frame around a text.
      if (filled.every((cells) => cells.length < 2)) pieces.push(...filled.map(([text = ""]) => ({ text })));
      else pieces.push({ text: "", rows: filled });
      rows = [];
    } else if (table === 1 && !closing && name === "tr") rows.push([]);
    else if (table === 1 && !closing && (name === "td" || name === "th")) {
      // A cell may come without a row around it.
      if (!rows.length) rows.push([]);
      rows.at(-1)!.push("");
    }
  }
  // With depth zero, the text after the last tag becomes a piece and not part of a cell.
  table = 0;
  end();
  return pieces;
}

// --- Plain text

const WORD =
  "(?:primeir|segund|terceir|quart|quint|sext|s[ée]tim|oitav|non|d[ée]cim|vig[ée]sim|trig[ée]sim|quadrag[ée]sim|[úu]nic)[ao]";
/**
 * Digits, Roman numerals or one or two ordinal words ("DÉCIMA PRIMEIRA"). The final lookahead
 * refuses a numeral that is only the start of a longer word.
 */
const NUMBER = `(?:\\d{1,3}\\s*[ªºao°]?|[IVXLC]+|${WORD}(?:[\\s-]+${WORD})?)(?![\\p{L}\\d])`;
/**
 * Group 1 is the separator and group 2 the rest; `after` relies on this order, and PARAGRAPH keeps
 * it too.
 */
const CLAUSE = new RegExp(`^cl[áa]usula\\s+${NUMBER}(\\s*[-–—:.)]+)?\\s*(.*)$`, "iu");
const PARAGRAPH = new RegExp(
  `^(?:§§?\\s*\\d{1,3}\\s*[ºo°]?(?![\\p{L}\\d])|par[áa]grafo\\s+${NUMBER})(\\s*[-–—:.)]+)?\\s*(.*)$`,
  "iu",
);
/**
 * Case matters here: Roman numerals in capitals, a small letter with a parenthesis, or a bullet.
 */
const ITEM = /^(?:[IVXLC]+\s*[-–—.)]|[a-z]\)|[-•·])\s+(.*)$/u;
/**
 * The rest must not begin with a digit, so "3. DO FORO" gives "DO FORO" while "3.1 Prazo" does not
 * match.
 */
const NUMBERED = /^\d{1,2}(?:\.0)?\s*[-–—.)]+\s*(\D.*)$/u;
const LONGEST_TITLE = 90;

/** The text after the name of a clause; nothing for a sentence that merely mentions one ("Cláusula 5 deste contrato…"). */
const after = (pattern: RegExp, text: string): string | undefined => {
  const [, separator, rest = ""] = pattern.exec(text) ?? [];
  // "Cláusula 1ª" has no rest but does match, and gives an empty string. Callers must therefore
  // compare with undefined and not test for truth.
  return separator || (rest ? /^\p{Lu}/u.test(rest) : pattern.test(text)) ? rest : undefined;
};
/**
 * A short line in capitals. It needs two letters in a row, so a lone number or "R$ 5" is not taken
 * for a title.
 */
const isLoud = (text: string) => text.length <= LONGEST_TITLE && text === text.toUpperCase() && /\p{L}{2}/u.test(text);
const isStart = (line: string) =>
  after(CLAUSE, line) !== undefined ||
  after(PARAGRAPH, line) !== undefined ||
  ITEM.test(line) ||
  /^\d{1,2}(?:\.\d{1,2})*\s*[-–—.)]/.test(line);
const SMALL_WORD = /(?:^|\s)(?:[aeo]s?|d[aeo]s?|em|n[ao]s?|por|para|com|que|ou|à|às|ao|aos|um|uma)$/iu;

/** Joins lines that were wrapped at the edge of a page. An empty line always ends a paragraph. */
export function linesAsPieces(content: string): Piece[] {
  const lines = content.split(/\r?\n/).map((line) => line.trim());
  // The longest line stands for the width of the page. Above 160 characters the lines are taken as
  // whole paragraphs and nothing is joined.
  const width = lines.reduce((most, line) => Math.max(most, line.length), 0);
  const isWrapped = width <= 160;
  const pieces: Piece[] = [];
  let last = "";
  for (const line of lines) {
    const isEnd = /[.;:!?]$/.test(last);
    // True if the first word of this line would have brought the previous one above 88% of the
    // width. With a width of 90 the limit is 79.2: 74 characters, a space and a word of 6 make 81,
    // so the line was full.
    const isFull = last.length + 1 + line.split(" ", 1)[0]!.length > width * 0.88;
    const isSameKind = isLoud(last) === isLoud(line);
    const goesOn =
      isWrapped &&
      last &&
      line &&
      !isStart(line) &&
      isSameKind &&
      !isEnd &&
      (/^\p{Ll}/u.test(line) || /,$/.test(last) || SMALL_WORD.test(last) || isFull);
    // A non-empty `last` has already been pushed or joined, so there is a piece to extend.
    if (goesOn) pieces.at(-1)!.text += ` ${line}`;
    else if (line) pieces.push({ text: line });
    last = line;
  }
  return pieces;
}

/** The formatted end of a text whose plain form is `rest`. */
function marked(text: string, rest: string): string {
  // Cuts one more character from the front until the plain form equals `rest`, which keeps the
  // formatting after a number such as "I –". After 60 characters it gives up and returns the text
  // without formatting.
  for (let place = 0; place < Math.min(text.length, 60); place++)
    if (plain(text.slice(place)) === rest) return text.slice(place);
  return rest;
}

// --- Blocks of a legal text

const MOST_PIECES = 5000;
const block = (type: LegalBlockJson["type"], more: LegalBlockJson): LegalBlockJson => ({
  id: newId(),
  type,
  title: "",
  text: "",
  children: [],
  rows: [],
  ...more,
});

/** Recognises clauses, paragraphs and items by their usual numbering; all else is text of the clause before. */
export function blocksOf(all: readonly Piece[]): { blocks: LegalBlockJson[]; warnings: string[] } {
  const pieces = all.slice(0, MOST_PIECES);
  const headings = pieces.filter(({ heading }) => heading);
  const [first] = pieces;
  // Only the first piece can name the document, and not if it reads like a clause. It must be in
  // capitals, be the only heading of its level, or begin with a usual word for a contract and not
  // end like a sentence.
  const isName = (piece: Piece) =>
    piece === first &&
    after(CLAUSE, plain(piece.text)) === undefined &&
    !/^d[ao]s?\s/i.test(plain(piece.text)) &&
    (isLoud(plain(piece.text)) ||
      (piece.heading !== undefined && headings.filter(({ heading }) => heading === piece.heading).length === 1) ||
      /^(?:contrato|termo|aditivo|distrato|instrumento|acordo)\b.{0,86}[^.;:]$/i.test(plain(piece.text)));
  const named = first && isName(first) ? first : undefined;
  // The highest heading level in use, leaving out the document's name. Without headings this is
  // Infinity, which matches no piece.
  const level = Math.min(...headings.filter((piece) => piece !== named).map(({ heading }) => heading!));

  const blocks: LegalBlockJson[] = [];
  // The clause begun last. Until there is one, `add` puts blocks at the top level.
  let clause: LegalBlockJson | undefined;
  const add = (type: LegalBlockJson["type"], more: LegalBlockJson) =>
    (clause ? clause.children! : blocks).push(block(type, more));
  const begin = (title: string, text = "") =>
    blocks.push((clause = block("BLOCK_TYPE_CLAUSE", { title: title.replace(/[.:]$/, ""), text })));
  // The first test that holds decides, so their order matters. A heading "Cláusula 1 – Do objeto"
  // meets the clause test first and gets the title "Do objeto"; the heading test would keep the
  // whole line. The first plain paragraph fills the clause's own text, and later ones become its
  // children.
  for (const piece of pieces) {
    const { text, heading, item, rows } = piece;
    const bare = plain(text);
    const head = after(CLAUSE, bare);
    const paragraph = after(PARAGRAPH, bare);
    const numbered = NUMBERED.exec(bare)?.[1];
    // Words after a clause number are its title if they are in capitals, or short and without a
    // final full stop or semicolon. "O prazo é de 12 meses." is therefore text, under an empty
    // title.
    const isTitle = (words: string) => isLoud(words) || (words.length <= LONGEST_TITLE && !/[.;]$/.test(words));
    // The first row sets the number of columns: shorter rows are filled up with empty cells, and
    // longer ones keep their additional cells.
    if (rows)
      add("BLOCK_TYPE_TABLE", {
        rows: rows.map((cells) => ({
          cells: rows[0]!.map((_, place) => cells[place] ?? "").concat(cells.slice(rows[0]!.length)),
        })),
      });
    else if (piece === named) blocks.push(block("BLOCK_TYPE_HEADING", { title: bare }));
    else if (head !== undefined) begin(...((isTitle(head) ? [head] : ["", head]) as [string, string?]));
    else if (heading === level) begin(numbered ?? bare);
    else if (numbered && isLoud(numbered)) begin(numbered);
    else if (isLoud(bare) && /^d[ao]s?\s/i.test(bare)) begin(bare);
    else if (paragraph !== undefined) add("BLOCK_TYPE_PARAGRAPH", { text: marked(text, paragraph) });
    else if (item || ITEM.test(bare)) add("BLOCK_TYPE_ITEM", { text: marked(text, ITEM.exec(bare)?.[1] ?? bare) });
    else if (heading) add("BLOCK_TYPE_TEXT", { text: `**${bare}**` });
    else if (clause && !clause.text && !clause.children?.length) clause.text = text;
    else add("BLOCK_TYPE_TEXT", { text });
  }
  const warnings = [
    ...(clause ? [] : ["Nenhuma cláusula foi reconhecida: o texto entrou em parágrafos soltos."]),
    ...(all.length > MOST_PIECES ? [`O texto tem mais de ${MOST_PIECES} parágrafos: o resto ficou de fora.`] : []),
  ];
  return { blocks, warnings };
}
