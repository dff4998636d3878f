/*
 * Checks the helpers for initials, picture addresses and typed links against tables of inputs and
 * results.
 */
import { expect, it } from "vitest";
import { initials, linkAddress, pictureAddress } from "./picture";

it.each([
  ["maria da silva", "MS"],
  ["  ana ", "A"],
  ["érica  élio", "ÉÉ"],
  ["", "?"],
  [undefined, "?"],
])("initials of %s: %s", (name, letters) => expect(initials(name)).toBe(letters));

// Only the host counts: the last address has the service's name in its path and is kept.
it.each([
  ["https://www.gravatar.com/avatar/abc", ""],
  ["//secure.gravatar.com/avatar/abc", ""],
  [" /api/filemanager/1 ", "/api/filemanager/1"],
  ["https://loja.com/gravatar.com/a.png", "https://loja.com/gravatar.com/a.png"],
])("picture at %s: %s", (link, address) => expect(pictureAddress(link)).toBe(address));

// Digits after the colon mean a port, while a leading blank or capitals don't hide a script
// scheme.
it.each([
  ["www.loja.com.br", "https://www.loja.com.br"],
  ["loja.com.br:8080/a", "https://loja.com.br:8080/a"],
  ["http://loja.com.br", "http://loja.com.br"],
  ["/pedidos/1", "/pedidos/1"],
  ["mailto:ana@loja.com.br", "mailto:ana@loja.com.br"],
  [" javascript:alert(1)", ""],
  ["JavaScript:alert(1)", ""],
  ["data:text/html,<script>", ""],
  ["", ""],
])("link %s opens %s", (url, address) => expect(linkAddress(url)).toBe(address));
