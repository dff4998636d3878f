/*
 * Runs the AI layout flow against a fake service and a fake image reader, with the dialogs mocked,
 * so that messages can be read from the mocks. The tests follow one request from picking an image
 * through generating to saving, and check both what is sent and what stays in the refs afterwards.
 * A last test calls the sample generator directly, since its result is what leaves for the AI in
 * place of the report data.
 */
import { beforeEach, expect, it, vi } from "vitest";
import type { ReportJson } from "#schema/report/report_pb.js";
import { $alert, $showMessage } from "@/core/dialogs";
import { inventData } from "./aiSample";
import type { ReportService } from "./shared/ReportService";
import { useAiLayout } from "./useAiLayout";

vi.mock("@/core/dialogs", () => ({ $alert: vi.fn(), $showMessage: vi.fn() }));
beforeEach(() => vi.clearAllMocks());

const report: ReportJson = {
  id: "r",
  nome: "R",
  descricao: "Recibo",
  template: "{}",
  framework: "FRAMEWORK_TYPE_BLOCKS",
  padraoSistema: true,
  padrao: true,
};
const answer = { template: "<p>", framework: "FRAMEWORK_TYPE_HTML" };
/**
 * The service holds just the methods a test needs. The reader accepts a file by the name "a.png"
 * and answers with an empty image otherwise, which the code under test takes as a refusal.
 */
function use(service: Partial<Record<keyof ReportService, unknown>>) {
  const saved = vi.fn();
  const reader = async (file: File) =>
    file.name === "a.png" ? { imagem: "AA", mimeType: "image/png" } : { imagem: "", mimeType: "" };
  return {
    saved,
    ai: useAiLayout({
      report: () => report,
      data: () => '{"nome":"Ana"}',
      saved,
      reader,
      service: service as unknown as ReportService,
    }),
  };
}
/**
 * A plain object stands in for the file input, because picking reads `files` and then writes
 * `value`.
 */
const pick = (name: string) => ({ files: [new File([""], name)], value: "C:\\" }) as unknown as HTMLInputElement;

it("sends invented data, and starts anew in another technology", async () => {
  const editLayoutWithAi = vi.fn(async (_: object) => answer);
  const { ai } = use({ editLayoutWithAi });
  await ai.pickImage(pick("a.png"));
  ai.instruction.value = "  maior  ";
  await ai.generate();
  expect(editLayoutWithAi).toHaveBeenCalledWith({
    template: "{}",
    framework: "FRAMEWORK_TYPE_BLOCKS",
    instruction: "maior",
    image: "AA",
    mimeType: "image/png",
    data: '{"nome":"Exemplo 1"}',
    aiIntegrationId: "",
  });
  expect([ai.instruction.value, ai.image.value]).toEqual(["", undefined]);
  // The first answer is HTML and still pending while the chosen framework is BLOCKS, so the
  // technologies differ and the template goes out empty.
  await ai.generate();
  expect(editLayoutWithAi).toHaveBeenLastCalledWith(expect.objectContaining({ template: "" }));
});

it("keeps what was typed and picked when something fails", async () => {
  const { ai } = use({ editLayoutWithAi: vi.fn().mockRejectedValue(new Error("Sem saldo")) });
  await ai.pickImage(pick("a.png"));
  await ai.pickImage(pick("a.doc"));
  expect(vi.mocked($alert).mock.lastCall![0].text).toBe("Envie uma imagem (JPEG, PNG ou WebP).");
  ai.instruction.value = "x";
  await ai.generate();
  // The refused "a.doc" leaves "a.png" in place, and the rejected request clears neither
  // instruction nor image.
  expect([ai.instruction.value, ai.image.value?.name, ai.isGenerating.value]).toEqual(["x", "a.png", false]);
});

it("saves a system model as a copy", async () => {
  const saveLayout = vi.fn(async (_id: string, entry: ReportJson) => ({ ...entry, id: "copy" }));
  const { ai, saved } = use({ editLayoutWithAi: async () => answer, saveLayout });
  await ai.generate();
  await ai.save();
  // The layout's template and framework replace those of the report, while the id sent is still
  // that of the model; the new id "copy" comes from the answer.
  expect(saveLayout).toHaveBeenCalledWith("r", { ...report, ...answer, descricao: "Recibo (cópia)", padrao: false });
  expect([saved.mock.calls[0]![0].id, ai.pending.value]).toEqual(["copy", undefined]);
  expect(vi.mocked($showMessage).mock.lastCall![0]).toMatchObject({ message: 'Layout salvo como "Recibo (cópia)".' });
});

it("invents values that tell nothing of anybody", () => {
  // Nine equal entries go in and three come out. The constant SITUACAO_ATIVO has to survive, as it
  // is a code and not personal data.
  const data = {
    data: Array.from({ length: 9 }, () => ({
      nome: "Ana Prado",
      cpf: "123.456.789-09",
      email: "ana@x.com",
      valor: 12.34,
      situacao: "SITUACAO_ATIVO",
    })),
  };
  const text = JSON.stringify(inventData(data));
  expect(text).not.toMatch(/Ana|456\.789|ana@|12\.34/);
  expect(JSON.parse(text).data).toHaveLength(3);
  expect(text).toContain("SITUACAO_ATIVO");
});
