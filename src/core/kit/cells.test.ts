/*
 * Checks the HTML that the cell renderers return as strings, without a browser. Most checks strip
 * the tags and compare the texts that remain; colours and titles sit in attributes, so those are
 * looked for in the raw HTML.
 */
import { describe, expect, it } from "vitest";
import { renderChipsHtml, renderItemLinesHtml } from "./cells";

const texts = (html: string) => html.split(/<[^>]+>/).filter(Boolean);

describe("lists in one cell", () => {
  // Quantities start at 1, so the first item shows no count and the second shows "2x".
  const items = (count: number) =>
    Array.from({ length: count }, (_, index) => ({ nome: `Item ${index}`, quantidade: index + 1 }));

  it.each([
    [3, ["Item 0", "2x Item 1", "3x Item 2"]],
    [4, ["Item 0", "2x Item 1", "3x Item 2", "+1 item"]],
    [5, ["Item 0", "2x Item 1", "3x Item 2", "+2 itens"]],
    [0, ["-"]],
  ])("shows %i items as %o", (count, lines) => expect(texts(renderItemLinesHtml(items(count)))).toEqual(lines));

  it("shows names as text, taken as the caller says", () => {
    expect(texts(renderItemLinesHtml([{ produto: { nome: "<b>Café</b>" } }], (item) => item.produto.nome))).toEqual([
      "&lt;b&gt;Café&lt;/b&gt;",
    ]);
  });

  it("shows chips with a readable text on their colour", () => {
    const html = renderChipsHtml(["a", " ", null, { name: "b", color: "#b91c1c" }, { value: "c", color: "#ff0" }]);
    expect(texts(html)).toEqual(["a", "b", "c"]);
    expect(html).toContain("background:#b91c1c;color:#ffffff");
    expect(html).toContain("background:#ff0;color:#1b2631");
  });

  // Four chips fit by default, so six leave "+2". The wrapper changes the shown texts but not the
  // names in the title, where the quote has to be escaped.
  it("names the chips that have no room", () => {
    const html = renderChipsHtml(["a", "b", "c", "d", 'e"', "f"], { wrap: (text) => `{{${text}}}` });
    expect(texts(html)).toEqual(["{{a}}", "{{b}}", "{{c}}", "{{d}}", "+2"]);
    expect(html).toContain('title="e&quot;, f"');
  });

  it("takes nothing but a colour into the style", () => {
    expect(renderChipsHtml([{ name: "x", color: "red;position:fixed;inset:0" }])).not.toContain("position");
    expect(texts(renderChipsHtml([]))).toEqual(["-"]);
  });
});
