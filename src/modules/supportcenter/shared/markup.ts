/** Message texts in pieces that carry their styles. Nothing in a message is ever markup of the page. */

export interface ChatTextToken {
  texto: string;
  link: boolean;
  /** Where a link leads. */
  href?: string;
  mono?: boolean;
  negrito?: boolean;
  italico?: boolean;
  riscado?: boolean;
  /** The style's own sign, kept for display. */
  marca?: boolean;
  mencao?: boolean;
  mencaoId?: string;
}

type Style = "mono" | "negrito" | "italico" | "riscado";
type Flags = Partial<Record<Style, true>>;

/** A sign counts where no letter or digit touches it from outside, and no blank from inside. */
const around = (sign: string) =>
  new RegExp(
    `(^|[^\\p{L}\\d${sign}])${sign}(?![\\s${sign}])([^\\n]*?[^\\s${sign}])${sign}(?![\\p{L}\\d${sign}])`,
    "gu",
  );

const MONO = "```";
const styles: [Style, RegExp, string][] = [
  ["mono", /```([^]+?)```/g, MONO],
  ["negrito", around("\\*"), "*"],
  ["italico", around("_"), "_"],
  ["riscado", around("~"), "~"],
];

interface Span {
  style: Style;
  start: number;
  end: number;
  inner: string;
  sign: string;
}

/** Behind the last sign in a line that may end a style; -1 without one. */
function lastEnd(line: string, sign: string): number {
  for (let place = line.lastIndexOf(sign); place > 0; place = line.lastIndexOf(sign, place - 1))
    if (!/\s/.test(line[place - 1]!) && line[place - 1] !== sign && !isTouched(line, place + 1, sign)) return place + 1;
  return -1;
}
const isTouched = (line: string, place: number, sign: string) =>
  line[place] === sign || /^[\p{L}\d]/u.test(line.slice(place, place + 2));

/**
 * A style stays within its line. Behind the last sign that could end one, none is looked for: each of thousands that never
 * end would be followed to the end of the line, while the page stands still.
 */
function findInLines(text: string, from: number, pattern: RegExp, sign: string): RegExpExecArray | undefined {
  for (let start = from, next = 0; start < text.length; start = next) {
    next = text.indexOf("\n", start) + 1 || text.length + 1;
    const line = text.slice(start, next - 1);
    const end = lastEnd(line, sign);
    if (end < 0) continue;
    // What stands before a later piece of a line touches it.
    pattern.lastIndex = 0;
    const part = line.slice(0, end);
    let match = pattern.exec(part);
    if (match && start === from && from > 0 && match.index === 0 && !match[1]) {
      pattern.lastIndex = 1;
      match = pattern.exec(part);
    }
    if (match) return Object.assign(match, { index: match.index + start });
  }
  return undefined;
}

function findSpan(text: string, from: number, style: Style, pattern: RegExp, sign: string): Span | undefined {
  if (sign !== MONO) {
    const match = findInLines(text, from, pattern, sign);
    const start = match ? match.index + match[1]!.length : 0;
    return match && { style, start, end: match.index + match[0].length, inner: match[2]!, sign };
  }
  pattern.lastIndex = from;
  const match = pattern.exec(text);
  return match ? { style, start: match.index, end: match.index + match[0].length, inner: match[1]!, sign } : undefined;
}

/**
 * Appends the pieces of the text. The rest after a style is gone through in a loop: thousands of styled words are as good
 * as one.
 */
export function parseChatMarkup(text: string, active: Flags, output: ChatTextToken[], keepMarkers = false): void {
  const add = (texto: string, flags: Flags, more: Partial<ChatTextToken> = {}) => {
    if (texto) output.push({ texto, link: false, ...flags, ...more });
  };
  const open = styles.filter(([style]) => !active[style]);
  // What was found further on is looked for again only once the text before it has been passed.
  const next = new Map<Style, Span | undefined>();
  let place = 0;
  while (place < text.length) {
    let first: Span | undefined;
    for (const [style, pattern, sign] of open) {
      const known = next.get(style);
      if (!next.has(style) || (known && known.start < place))
        next.set(style, findSpan(text, place, style, pattern, sign));
      const span = next.get(style);
      if (span && (!first || span.start < first.start)) first = span;
    }
    if (!first) break;
    const { style, start, end, inner, sign } = first;
    const flags: Flags = { ...active, [style]: true };
    add(text.slice(place, start), active);
    if (keepMarkers) add(sign, flags, { marca: true });
    if (style === "mono") add(inner, flags);
    else parseChatMarkup(inner, flags, output, keepMarkers);
    if (keepMarkers) add(sign, flags, { marca: true });
    place = end;
  }
  add(text.slice(place), active);
}

/** One pass from the end, since a regular expression would backtrack from each punctuation mark. */
function withoutEnd(link: string): string {
  let end = link.length;
  while (end > 0 && ".,;:!?)]}'*_~`".includes(link[end - 1]!)) end--;
  return link.slice(0, end);
}

const address = /\b(?:https?:\/\/|www\.)[^\s<>"\uE000\uE001]+/gi;
const placeholder = /\uE000(\d+)\uE001/;

/** Web addresses stand aside while styles are looked for, so that the signs in them stay theirs. */
function setLinksAside(content: string): { text: string; links: string[] } {
  const links: string[] = [];
  const text = content.replace(/[\uE000\uE001]/g, "").replace(address, (match) => {
    // The full stop after an address ends the sentence.
    const link = withoutEnd(match);
    const rest = match.slice(link.length);
    return URL.canParse(hrefOf(link)) ? `\uE000${links.push(link) - 1}\uE001${rest}` : match;
  });
  return { text, links };
}

const hrefOf = (link: string) => (/^www\./i.test(link) ? `https://${link}` : link);

/** Puts links back for their placeholders; within code they stay plain text. */
function putLinksBack(tokens: ChatTextToken[], links: string[]): ChatTextToken[] {
  if (!links.length) return tokens;
  return tokens.flatMap((token) => {
    if (token.mono)
      return [
        {
          ...token,
          texto: token.texto.replace(new RegExp(placeholder, "g"), (_, place: string) => links[Number(place)]),
        },
      ];
    // Split by a group, every second piece is the number of a link.
    return token.texto
      .split(placeholder)
      .map((texto, index) =>
        index % 2
          ? { ...token, texto: links[Number(texto)], link: true, href: hrefOf(links[Number(texto)]) }
          : { ...token, texto },
      )
      .filter(({ texto }) => texto);
  });
}

export interface MentionCandidate {
  texto: string;
  id?: string;
}

export function splitMentions(tokens: ChatTextToken[], candidates: MentionCandidate[]): ChatTextToken[] {
  const ids = new Map(candidates.filter(({ texto }) => texto).map(({ texto, id = "" }) => [texto, id]));
  if (!ids.size) return tokens;
  const words = [...ids.keys()]
    .sort((a, b) => b.length - a.length)
    .map((text) => text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&"));
  const pattern = new RegExp(`(${words.join("|")})`, "g");
  return tokens.flatMap((token) =>
    token.link
      ? [token]
      : token.texto
          .split(pattern)
          .filter(Boolean)
          .map((texto) =>
            ids.has(texto) ? { ...token, texto, mencao: true, mencaoId: ids.get(texto) } : { ...token, texto },
          ),
  );
}

/** The text as it is shown. Only http and https ever lead anywhere. */
export function messageTokens(content: string, mentions: MentionCandidate[] = []): ChatTextToken[] {
  const { text, links } = setLinksAside(content);
  const tokens: ChatTextToken[] = [];
  parseChatMarkup(text, {}, tokens);
  return splitMentions(putLinksBack(tokens, links), mentions);
}

const iconStyles: Record<string, "line" | "fill"> = {
  "ri-line": "line",
  line: "line",
  "ri-fill": "fill",
  fill: "fill",
};

/** "ri-fill ri-mail" → ["fill", "mail"]; without an icon's name nothing. */
export function parseIconClass(text: string): ["line" | "fill", string] | undefined {
  let style: "line" | "fill" = "fill";
  let name = "";
  for (const part of text.trim().split(/\s+/).filter(Boolean)) {
    if (iconStyles[part]) style = iconStyles[part];
    else if (!name && part.startsWith("ri-")) name = part.slice(3);
  }
  return name ? [style, name] : undefined;
}
