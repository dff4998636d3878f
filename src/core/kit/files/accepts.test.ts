import { expect, it } from "vitest";
import { refusal } from "./accepts";

const file = (name: string, type = "", size = 10) => ({ name, type, size });

it.each([
  [file("CFOP.CSV"), ".csv, .txt", undefined, undefined],
  [file("foto.png", "image/png"), "image/*", undefined, undefined],
  [file("tabela.xls"), ".csv", undefined, "não é do tipo esperado (.csv)"],
  [file("pagina.html", "text/html"), "image/*", undefined, "não é do tipo esperado"],
  [file("grande.csv", "", 2048 * 1024 + 1), ".csv", 2048, "o limite é 2 MB"],
  [file("cabe.csv", "", 2048 * 1024), ".csv", 2048, undefined],
])("%o with %s up to %s KB: %s", (given, accept, maxSize, message) => {
  const answer = refusal(given, accept, maxSize);
  if (message) expect(answer).toContain(message);
  else expect(answer).toBeUndefined();
});
