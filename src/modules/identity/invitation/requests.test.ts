/*
 * Checks how `once` shares requests: the failed first send frees its key, then two simultaneous
 * calls share the second send.
 */
import { expect, it, vi } from "vitest";
import { once } from "./requests";

it("repeats nothing that succeeded, and forgets what failed", async () => {
  const send = vi.fn().mockRejectedValueOnce(new Error("sem conexão")).mockResolvedValue("resposta");
  await expect(once("convite", send)).rejects.toThrow("sem conexão");
  expect(await Promise.all([once("convite", send), once("convite", send)])).toEqual(["resposta", "resposta"]);
  expect(send).toHaveBeenCalledTimes(2);
});
