/*
 * Checks that a preview loses style signs and line breaks but keeps underscores within an address,
 * and that an SVG counts as a file, not a photo.
 */
import { expect, it } from "vitest";
import { previewText } from "./preview";

it.each([
  [
    { content: "Olá! *Hoje* temos\n_frete grátis_ em https://loja.example/a_b_c" },
    "Olá! Hoje temos frete grátis em https://loja.example/a_b_c",
  ],
  [{ content: "", attachments: [{ name: "logo.svg", contentType: "image/svg+xml" }] }, "Arquivo logo.svg"],
  [{ content: "", attachments: [{ name: "foto.jpg", contentType: "image/jpeg" }] }, "Foto"],
])("stands for a message as people read it", (message, text) => {
  expect(previewText(message)).toBe(text);
});
