/** What an e-mail may hold, however it came in: nothing that runs, and no style sheets of others. */

/** Tags that are removed with their content: it is no markup, or none that an e-mail shows. */
const WHOLLY = new Set(
  "script iframe object applet noembed noframes noscript xmp plaintext textarea template title".split(" "),
);
/** Tags that are removed while their content stays. */
const TAGS = new Set("link base embed frame frameset svg math".split(" "));
const ADDRESSES = new Set("href src action formaction background poster xlink:href".split(" "));

const signs: Record<string, string> = { colon: ":", tab: "\t", newline: "\n", lpar: "(" };
/** An address as a browser reads it: `java&#115;cript:` runs as well. */
const addressOf = (value: string): string =>
  value
    .replace(/&(?:#x([\da-f]{1,6})|#(\d{1,7})|(colon|tab|newline|lpar));?/gi, (_, hex, decimal, name) => {
      if (name) return signs[String(name).toLowerCase()]!;
      const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
      return code < 0x110000 ? String.fromCodePoint(code) : "";
    })
    // Browsers ignore spaces and control characters in addresses.
    .replace(/[\u0000-\u0020\u007f-\u00a0]/g, "")
    .toLowerCase();
const RUNS = /^(?:javascript|vbscript|data:(?!image\/(?:png|jpe?g|gif|webp)))/;

const isHarmless = (name: string, value: string) =>
  !name.startsWith("on") && name !== "srcdoc" && !(ADDRESSES.has(name) && RUNS.test(addressOf(value)));

const SPACE = /[\s/]*/y;
const NAME = /[^\s/>][^\s/>=]*/y;
const EQUALS = /\s*=\s*/y;
const PLAIN = /[^\s>]*/y;

/** The e-mail's text in one pass, as browsers read it: what never ends is dropped, as they do. */
export function cleanMail(text: string): string {
  let at = 0;
  const take = (pattern: RegExp): string | undefined => {
    pattern.lastIndex = at;
    const [found] = pattern.exec(text) ?? [];
    at += found?.length ?? 0;
    return found;
  };
  /** Moves behind the next `mark`, or to the end. */
  const skip = (mark: string) => {
    const end = text.indexOf(mark, at);
    at = end < 0 ? text.length : end + mark.length;
  };
  /** Attributes of the tag that is being read, without those that would run a script. */
  const attributesAt = (): string[] => {
    const attributes: string[] = [];
    for (take(SPACE); at < text.length && text[at] !== ">"; take(SPACE)) {
      const name = take(NAME)!;
      if (!take(EQUALS)) {
        if (isHarmless(name.toLowerCase(), "")) attributes.push(name);
        continue;
      }
      const quote = /["']/.test(text[at] ?? "") ? text[at]! : "";
      const from = quote ? ++at : at;
      if (quote) skip(quote);
      else take(PLAIN);
      const value = text.slice(from, at - quote.length);
      if (isHarmless(name.toLowerCase(), value)) attributes.push(`${name}=${quote}${value}${quote}`);
    }
    return attributes;
  };
  const lower = text.toLowerCase();
  let clean = "";
  while (at < text.length) {
    const start = text.indexOf("<", at);
    if (start < 0) return clean + text.slice(at);
    clean += text.slice(at, start);
    at = start + 1;
    if (text.startsWith("!--", at)) {
      at += text.startsWith("!-->", at) ? 4 : text.startsWith("!--->", at) ? 5 : 3;
      if (at === start + 4) skip("-->");
      // Keep comments: Outlook reads its conditional ones, and runs no scripts in them.
      clean += text.slice(start, at);
      continue;
    }
    if (/[!?]/.test(text[at] ?? "")) {
      skip(">");
      clean += text.slice(start, at);
      continue;
    }
    const isEnd = text[at] === "/";
    if (isEnd) at++;
    if (!/[a-z]/i.test(text[at] ?? "")) {
      clean += isEnd ? "" : "<";
      if (isEnd) skip(">");
      continue;
    }
    const tag = take(/[^\s/>]+/y)!.toLowerCase();
    const attributes = attributesAt();
    if (at >= text.length) return clean;
    at++;
    const isRefresh = tag === "meta" && attributes.some((attribute) => /^http-equiv=["']?\s*refresh/i.test(attribute));
    if (!isEnd && (WHOLLY.has(tag) || tag === "style")) {
      const end = lower.indexOf(`</${tag}`, at);
      const content = text.slice(at, end < 0 ? text.length : end);
      at = end < 0 ? text.length : end;
      if (tag === "style" && end >= 0)
        clean += `<style>${content.replace(/@import\b[^;]*(?:;|$)/gi, "").replaceAll("<", "")}`;
      continue;
    }
    if (TAGS.has(tag) || WHOLLY.has(tag) || isRefresh) continue;
    clean += `<${isEnd ? "/" : ""}${[tag, ...attributes].join(" ")}>`;
  }
  return clean;
}
