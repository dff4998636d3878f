/*
 * Checks which parts of HTML are removed and that malformed markup stays cheap to read.
 */
import { expect, it } from "vitest";
import { effort } from "@/core/services/effort";
import { withoutCode, withoutTags } from "./markup";

it.each([
  ["a<script>x</script >b<STYLE>y</style>c", "abc"],
  ["a<head>x<script></head>b</script>c", "ab</script>c"],
  ["a<style>b<script>x</script>c", "a<style>bc"],
  ["a < b", "a < b"],
])("leaves out what no reader sees: %s", (html, text) => expect(withoutCode(html)).toBe(text));

it("reads markup without an end as fast as any other", async () => {
  // The first failed search for `</script>` puts the name in `open`, so the other 49,999 openings
  // are skipped without searching again.
  expect(await effort(() => withoutTags(withoutCode("<script <a ".repeat(50_000))))).toBeLessThan(20);
});
