/*
 * Checks how message texts are cut into styled pieces, links and mentions, and how icon classes
 * are read. Style cases go through `parse`, which runs the markup parser alone; cases with
 * addresses go through `messageTokens`, which sets links aside first. Both are compared in the
 * short notation of `told`, and very long inputs guard against parsing time that explodes.
 */
import { expect, it } from "vitest";
import { effort } from "@/core/services/effort";
import { type ChatTextToken, messageTokens, parseChatMarkup, parseIconClass, splitMentions } from "./markup";

/**
 * Writes a token as its text and the names of its flags, such as "x|riscado|marca". Flags are
 * listed because their key is present, whatever its value.
 */
const told = (tokens: ChatTextToken[]) =>
  tokens.map(({ texto, link, marca, ...flags }) =>
    [
      texto,
      ...Object.keys(flags).filter((key) => key !== "href" && key !== "mencaoId"),
      ...(link ? ["link"] : []),
      ...(marca ? ["marca"] : []),
    ].join("|"),
  );
const parse = (text: string, keep = false) => {
  const tokens: ChatTextToken[] = [];
  parseChatMarkup(text, {}, tokens, keep);
  return told(tokens);
};

it.each([
  ["", []],
  ["Bom dia", ["Bom dia"]],
  ["*Oi* Rita", ["Oi|negrito", " Rita"]],
  ["por *R$ 5* hoje", ["por ", "R$ 5|negrito", " hoje"]],
  ["*só _hoje_ aqui*", ["só |negrito", "hoje|negrito|italico", " aqui|negrito"]],
  ["2*3*4 e a_b_c", ["2*3*4 e a_b_c"]],
  ["* solto *", ["* solto *"]],
  ["```a *b* c```", ["a *b* c|mono"]],
  ["*a* *b*", ["a|negrito", " ", "b|negrito"]],
])("reads the styles of %j", (text, tokens) => expect(parse(text)).toEqual(tokens));

it("keeps the signs when asked to", () => {
  expect(parse("~x~", true)).toEqual(["~|riscado|marca", "x|riscado", "~|riscado|marca"]);
  expect(parse("```x```", true)).toEqual(["```|mono|marca", "x|mono", "```|mono|marca"]);
});

it("reads a text of thousands of styled words at once", async () => {
  // Each repetition gives two tokens, the bold word and the blank after it, hence 40,000.
  const text = "*ok* ".repeat(20_000);
  expect(await effort(() => expect(parse(text)).toHaveLength(40_000))).toBeLessThan(50);
});

it("finds addresses within styles, and leads nowhere but to the web", () => {
  // The address is first matched up to ".*"; both signs are then given back, so the asterisk can
  // still close the bold text.
  expect(told(messageTokens("*Veja https://x.example/_a_b_?c=*1.* agora"))).toEqual([
    "Veja |negrito",
    "https://x.example/_a_b_?c=*1|negrito|link",
    ".|negrito",
    " agora",
  ]);
  // Tried from each full stop on, the end of the address would take hours.
  expect(messageTokens(`www.a${".".repeat(2_000_000)}x`)).toHaveLength(1);
  // So would styles that never end.
  expect(messageTokens(`*a* ${"*a _b ~c ".repeat(200_000)}`)).toMatchObject([{ texto: "a", negrito: true }, {}]);
  // Within code even a web address stays plain text.
  expect(told(messageTokens("javascript:alert(1) ```http://a.b```"))).toEqual([
    "javascript:alert(1) ",
    "http://a.b|mono",
  ]);
  expect(messageTokens("www.loja.example!")[0]).toMatchObject({
    texto: "www.loja.example",
    href: "https://www.loja.example",
  });
});

it("marks the longest name that is mentioned, and none within a link", () => {
  const people = [
    { texto: "@Ana", id: "1" },
    { texto: "@Ana Lima", id: "2" },
  ];
  expect(splitMentions([{ texto: "Oi @Ana Lima, @ana", link: false }], people)).toEqual([
    { texto: "Oi ", link: false },
    { texto: "@Ana Lima", link: false, mencao: true, mencaoId: "2" },
    { texto: ", @ana", link: false },
  ]);
  const link = [{ texto: "http://x/@Ana", link: true }];
  expect(splitMentions(link, people)).toEqual(link);
});

// The first name wins, the style defaults to "fill", and a style alone is no icon.
it.each([
  ["ri-line ri-image ri-file", ["line", "image"]],
  ["ri-file", ["fill", "file"]],
  ["ri-line", undefined],
  ["  ", undefined],
])("takes %j for an icon", (text, pair) => expect(parseIconClass(text)).toEqual(pair));
