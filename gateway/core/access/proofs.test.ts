import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, expect, it, vi } from "vitest";
import { makeCode, makeToken, readToken, spendCode, spendToken } from "./proofs.ts";
import { Store } from "../store.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-proofs-"));
const store = new Store(folder);

afterEach(() => void vi.useRealTimers());
afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

const wait = (minutes: number) => vi.useFakeTimers({ now: Date.now() + minutes * 60_000, toFake: ["Date"] });
const other = (code: string) => String((Number(code) + 1) % 1_000_000).padStart(6, "0");

it("a token serves once, for its purpose, and not for long", () => {
  const token = makeToken(store, "password", "ana", 60, { from: "test" });
  expect(readToken(store, "invite", token)).toBeUndefined();
  expect(spendToken(store, "password", token)).toEqual({ subject: "ana", data: { from: "test" } });
  expect(() => spendToken(store, "password", token)).toThrow("já foi usado");

  const late = makeToken(store, "password", "ana", 60);
  wait(61);
  expect(() => spendToken(store, "password", late)).toThrow("venceu");
});

it("a new proof replaces the subject's earlier one, and nobody else's", () => {
  const [first, others] = [makeToken(store, "password", "ana", 60), makeToken(store, "password", "bia", 60)];
  const second = makeToken(store, "password", "ana", 60);
  expect([first, second, others].map((token) => Boolean(readToken(store, "password", token)))).toEqual([
    false,
    true,
    true,
  ]);
});

it("a code bears a few mistakes, not guessing", () => {
  const code = makeCode(store, "device", "ana", 10);
  expect(() => spendCode(store, "device", "ana", other(code))).toThrow("incorreto");
  expect(() => spendCode(store, "device", "bia", code)).toThrow("já não vale");
  spendCode(store, "device", "ana", `${code.slice(0, 3)} ${code.slice(3)}`);
  expect(() => spendCode(store, "device", "ana", code)).toThrow("já não vale");

  const guessed = makeCode(store, "device", "ana", 10);
  // What a refused call has stored may be taken back with it.
  const guess = () => store.transaction(() => spendCode(store, "device", "ana", other(guessed)));
  for (let i = 0; i < 5; i++) expect(guess).toThrow("incorreto");
  expect(() => spendCode(store, "device", "ana", guessed)).toThrow("já não vale");
  // A new code brings no new attempts.
  const next = makeCode(store, "device", "ana", 10);
  expect(() => spendCode(store, "device", "ana", next)).toThrow("Muitas tentativas");
  wait(1);
  spendCode(store, "device", "ana", next);
});
