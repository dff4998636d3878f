import { expect, it } from "vitest";
import { OnceKeys } from "./once";

it("keeps a key for each piece of work, whatever is done in between", () => {
  const once = new OnceKeys();
  const { id } = once.of("pay", "1");
  expect(once.of("pay", "2").id).not.toBe(id);
  expect(once.of("pay", "1").id).toBe(id);
  once.of("pay", "1").renew();
  expect(once.of("pay", "1").id).not.toBe(id);
  const second = once.of("pay", "2");
  once.forget("pay", "2");
  expect(once.of("pay", "2").id).not.toBe(second.id);
});
