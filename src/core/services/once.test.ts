/*
 * Checks with fake time and repeated requests when OnceKeys gives back the same key and when it
 * makes a new one.
 */
import { afterEach, expect, it, vi } from "vitest";
import { OnceKeys } from "./once";

afterEach(() => void vi.useRealTimers());

it("sends a message anew some minutes after a lost answer, and not at once", () => {
  vi.useFakeTimers();
  const once = new OnceKeys();
  const { id } = once.ofMessage("boleto", "1");
  vi.advanceTimersByTime(60_000);
  expect(once.ofMessage("boleto", "1").id).toBe(id);
  // Counted from the second request, which set the time anew: 360,000 ms exceeds the limit of
  // 300,000.
  vi.advanceTimersByTime(6 * 60_000);
  expect(once.ofMessage("boleto", "1").id).not.toBe(id);
});

it("keeps a key for each piece of work, whatever is done in between", () => {
  const once = new OnceKeys();
  const { id } = once.of("pay", "1");
  expect(once.of("pay", "2").id).not.toBe(id);
  expect(once.of("pay", "1").id).toBe(id);
  once.of("pay", "1").renew();
  expect(once.of("pay", "1").id).not.toBe(id);
  // Forgetting "add|2|" removes "add|2|piece|" but must spare "add|22|piece|", which merely starts
  // with the same digit.
  const [second, other] = [once.of("add", "2", "piece").id, once.of("add", "22", "piece").id];
  once.forget("add", "2");
  expect(once.of("add", "2", "piece").id).not.toBe(second);
  expect(once.of("add", "22", "piece").id).toBe(other);
});
