// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { builtInTemplates } from "../creatives/templates";
import { cleanMail } from "./mailHtml";

// Each row holds a text and what must remain of it. In the row with `title`, the title ends at its
// first end tag even inside a quote, so the script behind it counts as a real tag and goes.
it.each([
  ['<link rel="stylesheet" href="https://x.example/a.css"><p>Oi</p>', "<p>Oi</p>"],
  ["<p>Oi</p><SCRIPT src=x>alert(1)</SCRIPT ><p>Tchau</p>", "<p>Oi</p><p>Tchau</p>"],
  ["<style>@import url(https://x.example/a.css);p{color:red}</style>", "<style>p{color:red}</style>"],
  ['<a href="javascript:alert(1)">a</a>', "<a>a</a>"],
  ['<a href=" java&#115;cript&colon;alert(1)" title="b">a</a>', '<a title="b">a</a>'],
  ['<img src="https://x.example/a.png" onerror="alert(1)"/>', '<img src="https://x.example/a.png">'],
  ['<title><a href="</title><script>alert(1)</script>">', '">'],
  ["<svg><style><img onerror=alert(1)></style></svg>", "<style>img onerror=alert(1)></style>"],
  ["<!--><script>alert(1)</script>-->", "<!-->-->"],
  ['<p>1 < 2, {{nome}}</p><b title="', "<p>1 < 2, {{nome}}</p>"],
])("leaves nothing in %s that runs or loads styles", (text, clean) => {
  expect(cleanMail(text)).toBe(clean);
  // Cleaning twice must change nothing more; otherwise removing one piece would have joined its
  // neighbours into new markup.
  expect(cleanMail(clean)).toBe(clean);
});

it("leaves the templates as they are, and reads a long text in one pass", () => {
  for (const { htmlContent } of builtInTemplates) expect(cleanMail(htmlContent)).toBe(htmlContent);
  // No tag here is ever closed, so the first one swallows the whole text and nothing is left.
  expect(cleanMail("<a '".repeat(200_000))).toBe("");
  expect(cleanMail("<style>".repeat(100_000))).toBe("");
});
