// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import type { CallOptions } from "@/core/services/BaseService";
import { NfeService } from "./NfeService";

beforeEach(() => setActivePinia(createPinia()));

it("a note that is begun after a lost answer is a note of its own", async () => {
  const service = new NfeService("nfe");
  const keys: (string | undefined)[] = [];
  service._executeRequest = vi.fn(async (_path: string, _verb: string, _body: unknown, options?: CallOptions) => {
    keys.push(options?.once?.id);
    throw new Error("lost");
  });
  const save = () => expect(service.save()).rejects.toThrow("lost");
  service.newRecord();
  await save();
  await save();
  service.newRecord();
  await save();
  expect(keys[0]).toBeTruthy();
  expect(keys[1]).toBe(keys[0]);
  expect(keys[2]).not.toBe(keys[0]);
});
