/*
 * Checks that recording in the CRM can be tried again without doing a finished step twice, and how
 * a due date is reckoned. The service is replaced by mocks, so the cases see which arguments and
 * keys would reach it. The retry case depends on one Andamento being shared by both tries.
 */
import { expect, it, vi } from "vitest";
import { novoAndamento, registraNoCrmAoResolver, vencimento } from "./resolving";

const answer = (state: string, queued = false) => ({ context: { state }, queued });

it("goes on with the step that failed, and repeats none", async () => {
  const logActivity = vi.fn().mockResolvedValue(answer("a", true));
  // Fails once, then succeeds: the first try ends after the activity, the second has only the task
  // left.
  const createTask = vi.fn().mockRejectedValueOnce(new Error("fora")).mockResolvedValue(answer("b"));
  const andamento = novoAndamento();
  const choices = {
    registrarAtividade: true,
    modo: "transcricao",
    resultado: "Vendido",
    associarNegocio: false,
    dealId: "d",
    stageId: "s",
    criarTarefa: true,
    tituloTarefa: "Ligar",
  } as const;
  const record = () => registraNoCrmAoResolver({ logActivity, createTask }, "c", choices, andamento);
  await expect(record()).rejects.toThrow("fora");
  // The context is the task's, the last step, while naFila stays true because of the queued
  // activity from the first try.
  expect(await record()).toEqual({ contexto: { state: "b" }, naFila: true });
  expect(logActivity).toHaveBeenCalledTimes(1);
  // dealId "d" and stageId "s" were chosen, yet go out empty because associarNegocio is false.
  expect(logActivity.mock.calls[0]![1]).toEqual({
    mode: "CRM_ACTIVITY_MODE_TRANSCRIPT",
    text: "",
    result: "Vendido",
    dealId: "",
    stageId: "",
    onResolve: true,
  });
  // toBe asks for the very same key object, by which a retry is recognised.
  expect(createTask.mock.calls[0]![2]).toBe(createTask.mock.calls[1]![2]);
  expect(await registraNoCrmAoResolver({ logActivity, createTask }, "c", {})).toEqual({
    contexto: null,
    naFila: false,
  });
});

it("takes what was done under a lost answer as done", async () => {
  const refusal = Object.assign(new Error("feito"), {
    code: "ALREADY_DONE",
    body: { answer: { context: { state: "linked" } } },
  });
  const logActivity = vi.fn().mockRejectedValue(refusal);
  expect(
    await registraNoCrmAoResolver({ logActivity, createTask: vi.fn() }, "c", { registrarAtividade: true }),
  ).toEqual({ contexto: { state: "linked" }, naFila: false });
});

it("is due at the end of a working day", () => {
  // Months count from 0, so this is 30 December at 09:12 local time. Two days on is 1 January
  // 2027, and the time becomes 18:00.
  const due = new Date(vencimento("2d", new Date(2026, 11, 30, 9, 12)));
  expect([due.getFullYear(), due.getMonth(), due.getDate(), due.getHours(), due.getMinutes()]).toEqual([
    2027, 0, 1, 18, 0,
  ]);
});
