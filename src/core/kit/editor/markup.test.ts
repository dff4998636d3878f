// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { fitsEditor } from "./markup";

// Each row gives a title, the HTML and the expected answer. The first text has a "<" that opens no
// tag, so it passes the shortcut for texts without "<", is parsed, and still yields no element to
// refuse.
it.each([
  ["plain text", "2 < 3 e pronto", true],
  [
    "formatted text with a link",
    '<h2>Oi</h2><p>a <b>b</b><br><a href="{{pedido.link}}" target="_blank">c</a></p><ul><li>d</li></ul>',
    true,
  ],
  ["a table", "<table><tr><td>a</td></tr></table>", false],
  ["a picture", '<p><img src="logo.png"></p>', false],
  ["styles on an element", '<p style="color: red">a</p>', false],
  ["a style sheet", "<style>p { color: red }</style><p>a</p>", false],
  ["comments for mail programs", "<!--[if mso]><i>a</i><![endif]--><p>b</p>", false],
])("%s", (_, html, fits) => {
  expect(fitsEditor(html)).toBe(fits);
});
