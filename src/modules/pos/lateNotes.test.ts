// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { errorRecord } from "@/core/services/errors";
import { awaitNote, forgetNote, readLateNotes, sendLateNotes } from "./lateNotes";

it("sends each missing note until it is there, or can't be issued, and waits while the line is away", async () => {
  for (const [id, org] of [
    ["first", "loja"],
    ["refused", "loja"],
    ["busy", "loja"],
    ["elsewhere", "filial"],
  ])
    awaitNote({ id: id!, org: org! });
  // Another window is issuing this one.
  awaitNote({ id: "now", org: "loja", since: Date.now() });
  const waiting = () => readLateNotes().map(({ id }) => id);
  const tried: string[] = [];
  let code = "NO_RESPONSE";
  const send = () =>
    sendLateNotes("loja", ({ id }) => {
      tried.push(id);
      if (code || id === "refused") return Promise.reject(errorRecord("", { code: code || "NOTA_VALIDA" }));
      return Promise.resolve(id !== "busy");
    });
  await send();
  expect([tried.splice(0), waiting()]).toEqual([["first"], ["first", "refused", "busy", "elsewhere", "now"]]);
  code = "";
  // Two windows of the same round do it once.
  await Promise.all([send(), send()]);
  expect([tried.splice(0), waiting()]).toEqual([
    ["first", "refused", "busy"],
    ["busy", "elsewhere", "now"],
  ]);
  waiting().forEach(forgetNote);
});
