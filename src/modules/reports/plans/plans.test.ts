// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from "vitest";
import { $alert, $confirm, $showMessage } from "@/core/dialogs";
import { channelsLabel, lastSendLabel, reportLabel, restLabel, stateLabel } from "./planCells";
import type { ReportPlanService } from "./ReportPlanService";
import { useSendNow } from "./useSendNow";

// Vitest lifts this above the imports, so `useSendNow` gets these mocks too.
vi.mock("@/core/dialogs", () => ({ $alert: vi.fn(), $confirm: vi.fn(), $showMessage: vi.fn() }));
// The tests below compare exact numbers of calls, so each has to start from zero.
beforeEach(() => vi.clearAllMocks());

it("cells", () => {
  expect([stateLabel({}), stateLabel({ situacao: "SITUACAO_INATIVO" })]).toEqual(["ATIVO", "INATIVO"]);
  expect([channelsLabel({}), channelsLabel({ canais: ["CANAL_EMAIL", "CANAL_WHATSAPP"] })]).toEqual([
    "E-mail",
    "E-mail + WhatsApp",
  ]);
  expect([
    reportLabel({ relatorio: "x" }, []),
    reportLabel({ relatorio: "x" }, [{ chave: "x", nome: "Compras" }]),
    reportLabel({}, []),
  ]).toEqual(["x", "Compras", ""]);
  // A send without a count shows 0.
  expect([lastSendLabel({}), lastSendLabel({ ultimoEnvio: "2026-12-23T10:00:00" })]).toEqual([
    "Nunca",
    "23/12/2026 10:00 (0)",
  ]);
  // 120 in total with 50 listed leaves 70; when all 3 are listed, the text is empty.
  expect([restLabel(120, 50), restLabel(3, 3)]).toEqual(["... e mais 70.", ""]);
});

describe("sending now", () => {
  const answer = { periodo: "22/12/2026", resultado: "3 mensagens enviadas" };
  const sent = new Error("O período 22/12/2026 JÁ FOI ENVIADO por este plano");
  // Has just the members that `sendNow` touches, hence the cast.
  const plan = (envia: unknown) =>
    ({
      record: { id: "p" },
      envia,
      crudListByIds: vi.fn(async () => [{ id: "p", ultimosEnviados: 3 }]),
      setRecord: vi.fn(),
      // Nothing typed in the form, so the plan read after the send may replace the record.
      recordChanged: () => false,
    }) as unknown as ReportPlanService;

  it("asks before a period goes out again, and sends it exactly once more", async () => {
    // Answers both questions with yes: the one before sending and the one about sending again.
    vi.mocked($confirm).mockResolvedValue("confirm");
    // Refuses the first call and answers the second, which must carry `true` for `forcar`.
    const envia = vi.fn().mockRejectedValueOnce(sent).mockResolvedValue(answer);
    const service = plan(envia);
    await useSendNow(service).sendNow();
    expect(envia.mock.calls).toEqual([
      ["p", false],
      ["p", true],
    ]);
    expect($showMessage).toHaveBeenCalledWith(expect.objectContaining({ message: "22/12/2026: 3 mensagens enviadas" }));
    // The record now holds the count that was read after the send.
    expect(service.setRecord).toHaveBeenCalledWith({ id: "p", ultimosEnviados: 3 });
  });

  it("leaves it when the user says no, and repeats no other failure", async () => {
    // The first question is accepted and the second, about sending again, is cancelled.
    vi.mocked($confirm).mockResolvedValueOnce("confirm").mockRejectedValueOnce("cancel");
    const envia = vi.fn().mockRejectedValue(sent);
    const service = plan(envia);
    await useSendNow(service).sendNow();
    // One send, no reading of the plan and no alert: saying no isn't treated as a failure.
    expect([
      envia.mock.calls.length,
      vi.mocked(service.crudListByIds).mock.calls.length,
      vi.mocked($alert).mock.calls.length,
    ]).toEqual([1, 0, 0]);
    vi.mocked($confirm).mockResolvedValue("confirm");
    envia.mockRejectedValue(new Error("Sem conexão"));
    await useSendNow(service).sendNow();
    // The count goes on from the 1 above, so 2 means that the lost connection was tried once and
    // not repeated; its text reaches the alert.
    expect([envia.mock.calls.length, vi.mocked($alert).mock.calls[0]![0].text]).toEqual([2, "Sem conexão"]);
  });
});
