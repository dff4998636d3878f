/*
 * Checks withAi together with useWork and the alert store, from a rejected call to the words the
 * user sees.
 */
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it } from "vitest";
import { useWork } from "@/core/dialogs/useWork";
import { errorRecord } from "@/core/services/errors";
import { useAlertStore } from "@/core/stores/alert";
import { withAi } from "./aiErrors";

// A fresh store for each test keeps alerts from leaking between them.
beforeEach(() => setActivePinia(createPinia()));

it("tells a button's user once what an AI refused, and how to connect one where there is none", async () => {
  const work = useWork("Descrição do produto");
  const refuse = (code: string) => () =>
    Promise.reject(errorRecord("rpc error", { code, body: { error: "Sem saldo" } }));
  expect(await work.run(() => withAi(refuse("AI_NOT_CONFIGURED")))).toBe(false);
  expect(useAlertStore()).toMatchObject({ title: "Nenhuma IA conectada", actionText: "Conectar uma IA" });
  // Any other code is thrown on by withAi, so the alert carries the task's title and the server's
  // text from body.error.
  expect(await work.run(() => withAi(refuse("UNAVAILABLE")))).toBe(false);
  expect(useAlertStore()).toMatchObject({ title: "Descrição do produto", message: "Sem saldo" });
  expect(await work.run(() => withAi(async () => "Pronto"), { done: "Texto escrito." })).toBe(true);
});
