import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it } from "vitest";
import { errorRecord } from "@/core/services/errors";
import { useAlertStore } from "@/core/stores/alert";
import { useNoticeStore } from "@/core/stores/notice";
import { useWork, useWorks } from "./useWork";

beforeEach(() => setActivePinia(createPinia()));

it("does one thing at a time: a second click is none", async () => {
  const work = useWork("Estoque");
  let times = 0;
  let end!: () => void;
  const step = () => new Promise<void>((resolve) => (times++, (end = resolve)));
  const first = work.run(step, { done: "Estoque ajustado.", as: "ajusta" });
  expect([work.isBusy, await work.run(step, { as: "zera" }), work.doing]).toEqual([true, false, "ajusta"]);
  end();
  expect([await first, work.isBusy, work.doing, times]).toEqual([true, false, "", 1]);
  expect(useNoticeStore().notices).toMatchObject([{ title: "Estoque", message: "Estoque ajustado.", type: "success" }]);
});

it("tells what the answer says", async () => {
  await useWork("Custódia").run(async () => ({ made: 3 }), { done: ({ made }) => `Criadas: ${made}.` });
  expect(useNoticeStore().notices).toMatchObject([{ title: "Custódia", message: "Criadas: 3." }]);
});

it("calls it no success when nothing was changed", async () => {
  const tell = ({ count }: { count: number }) => `${count} contas ajustadas.`;
  for (const count of [2, 0]) await useWork("Contas").run(async () => ({ count }), { done: tell });
  expect(useNoticeStore().notices.map(({ type }) => type)).toEqual(["success", "warning"]);
});

it("takes back what it said of a failure once another try succeeds", async () => {
  const work = useWork("Interação", "notice");
  const fail = () => Promise.reject(errorRecord("A conexão caiu."));
  for (const step of [fail, () => undefined]) await work.run(step, { done: "Interação adicionada." });
  expect(useNoticeStore().notices.map(({ message }) => message)).toEqual(["Interação adicionada."]);
});

it("does the same to two rows side by side, and to one row once", async () => {
  const workOn = useWorks("Dispositivos");
  const done: string[] = [];
  const remove = (id: string) => workOn(id).run(async () => void done.push(id));
  expect(await Promise.all(["a", "b", "a"].map(remove))).toEqual([true, true, false]);
  expect(done).toEqual(["a", "b"]);
});

it("tells a failure where it is read, and a later try takes it away", async () => {
  const fail = () => Promise.reject(new Error("Sem saldo"));
  expect(await useWork("Estoque").run(fail, { title: "Ajuste", done: "Pronto" })).toBe(false);
  expect(useAlertStore()).toMatchObject({ title: "Ajuste", message: "Sem saldo" });
  await useWork("Nota").run(fail, { failed: (reason) => `Nota não enviada: ${reason}` });
  expect(useAlertStore().message).toBe("Nota não enviada: Sem saldo");
  const giveUp = () => Promise.reject(errorRecord("Desconto acima do limite", { code: "APPROVAL_REQUIRED" }));
  await useWork("Erro ao aplicar desconto").run(giveUp);
  expect(useNoticeStore().notices.splice(0)).toMatchObject([{ title: "Liberação", type: "info" }]);
  const inForm = useWork("", "inPlace");
  let reason: unknown;
  await inForm.run(fail, { lost: (failure) => (reason = failure) });
  expect([inForm.failure, reason]).toEqual(["Sem saldo", new Error("Sem saldo")]);
  await inForm.run(() => undefined);
  expect(inForm.failure).toBe("");
  expect(useNoticeStore().notices).toEqual([]);
});
