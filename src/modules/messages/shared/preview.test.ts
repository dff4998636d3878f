/*
 * Checks the two steps of a preview: chat marks become HTML, and a message from differing sources
 * is brought into one shape. The sources name their channel and text differently, so each case
 * stands for one way of filling them.
 */
import { expect, it } from "vitest";
import { chatHtml, shownMessage } from "./preview";

// Marks count only around whole words, and markup in the text must come out escaped.
it.each([
  ["*Oi* _tudo_ ~bem~?", "<strong>Oi</strong> <em>tudo</em> <s>bem</s>?"],
  ["3 * 4 * 5 e snake_case_name", "3 * 4 * 5 e snake_case_name"],
  ["<img src=x onerror=alert(1)>", "&lt;img src=x onerror=alert(1)&gt;"],
])("writes the chat text %j", (text, html) => {
  expect(chatHtml(text)).toBe(html);
});

it.each([
  [
    "a rendered e-mail",
    { channel: "email", renderedSubject: "A", renderedHtml: "<p>b</p>" },
    {},
    { isEmail: true, subject: "A", html: "<p>b</p>" },
  ],
  [
    "a message of the register",
    {},
    { channel: "CHANNEL_EMAIL", title: "A", content: "<p>b</p>" },
    { isEmail: true, subject: "A", html: "<p>b</p>", text: "" },
  ],
  ["a text message", {}, { channel: "CHANNEL_SMS", content: "b" }, { isEmail: false, html: "", text: "b" }],
  ["a creative", {}, { templateType: "whatsapp", textContent: "b" }, { isEmail: false, text: "b" }],
])("shows %s", (_, preview, source, expected) => {
  // Partial matching lets each case list only the fields it is about.
  expect(shownMessage(preview, source)).toMatchObject(expected);
});
