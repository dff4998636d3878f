// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { tableCsv } from "./answerActions";
import { answerBlocks, renderInlineMarkdown, renderKpiBlock } from "./markdown";

// Pairs of Markdown and the exact HTML expected for it. Underscores within a word are no emphasis,
// signs inside code stay as typed, a link that is not http or https shrinks to its label, and the
// full stop after a bare address stays outside the link.
it.each([
  [
    "**forte** e *leve*, __forte__ e _leve_",
    "<strong>forte</strong> e <em>leve</em>, <strong>forte</strong> e <em>leve</em>",
  ],
  ["nome_do_campo", "nome_do_campo"],
  ["`**a** _b_`", '<code class="ai-inline-code">**a** _b_</code>'],
  [
    "Veja [`Pedido 12`](https://a.example/12) e nota",
    'Veja <a href="https://a.example/12" target="_blank" rel="noopener noreferrer"><code class="ai-inline-code">Pedido 12</code></a> e nota',
  ],
  ["<img src=x onerror=alert(1)>", "&lt;img src=x onerror=alert(1)&gt;"],
  ["[clique](javascript:alert)", "clique"],
  [
    "veja https://a.example/x.",
    'veja <a href="https://a.example/x" target="_blank" rel="noopener noreferrer">https://a.example/x</a>.',
  ],
])("writes %s", (text, html) => expect(renderInlineMarkdown(text)).toBe(html));

// Texts that hold a marker themselves, or have code right beside an address, must not yield an
// element with an `on...` attribute. The result is parsed into elements, because a comparison of
// strings would not show where an attribute ends.
it("lets no marker bring a script into the page", () => {
  const host = document.createElement("div");
  for (const text of [
    '[x](https://a.example/@@INLINE0@@) `" onmouseover=alert(1) x="`',
    '`a` https://a.example/`" onclick=alert(1) "`',
    "@@INLINE0@@ `<b>`",
  ]) {
    host.innerHTML = renderInlineMarkdown(text);
    for (const element of host.querySelectorAll("*"))
      expect(
        element.getAttributeNames().filter((name) => name.startsWith("on")),
        text,
      ).toEqual([]);
  }
});

// Only the second figure has a third part, so one sub-line is expected, and the blank line makes
// no card.
it("draws figures, tables and documents", () => {
  expect(renderKpiBlock("Hoje | R$ 10\n\n*Mês* | 5 | 2 vendas").match(/ai-kpi__sub/g)).toHaveLength(1);
  const blocks = answerBlocks(
    'Oi\n\n| A | B |\n| --- | --- |\n| 1 | 2 |\n\n```documento\n{"document_type":"nfe","id":"7","access_key":"3"}\n```\nfim',
  );
  expect(blocks.map(({ kind }) => kind)).toEqual(["html", "table", "documento", "html"]);
});

// The formula gets an apostrophe in front, while `-5,00` passes as a number.
it("exports a table in which nothing runs", () => {
  const host = document.createElement("div");
  host.innerHTML = '<table><tr><th>Nome "x"</th><th>V</th></tr><tr><td>=1+1;2</td><td>-5,00</td></tr></table>';
  expect(tableCsv(host.querySelector("table")!)).toBe('"Nome ""x""";"V"\r\n"\'=1+1;2";"-5,00"');
});
