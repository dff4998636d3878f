import { expect, it } from "vitest";
import { OnceKeys } from "./once";

it("keeps a key for each piece of work, whatever is done in between", () => {
  const once = new OnceKeys();
  const { id } = once.of("pay", "1");
  expect(once.of("pay", "2").id).not.toBe(id);
  expect(once.of("pay", "1").id).toBe(id);
  once.of("pay", "1").renew();
  expect(once.of("pay", "1").id).not.toBe(id);
  const [second, other] = [once.of("add", "2", "piece").id, once.of("add", "22", "piece").id];
  once.forget("add", "2");
  expect(once.of("add", "2", "piece").id).not.toBe(second);
  expect(once.of("add", "22", "piece").id).toBe(other);
});
