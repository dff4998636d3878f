// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import { effectScope } from "vue";
import { errorRecord } from "@/core/services/errors";
import { useNoticeStore } from "@/core/stores/notice";
import { useOrderImport } from "./useOrderImport";

// A new store for each test, so no notices are carried over.
beforeEach(() => setActivePinia(createPinia()));

const file = (text = "Número\n1") => new File([text], "vendas.csv");

it("warns of failures, tells the list only of what was stored, and asks for the file anew", async () => {
  const pages: string[] = [];
  // The order of making and releasing is recorded here and compared at the end.
  vi.spyOn(URL, "createObjectURL").mockImplementation(() => (pages.push("made"), "blob:1"));
  const revoked = vi.spyOn(URL, "revokeObjectURL").mockImplementation(() => void pages.push("released"));
  const importaPedido = vi
    .fn()
    .mockResolvedValue({ report: { success: 2, failed: 1, htmlReport: "<p>x</p><script>alert(1)</script>" } });
  const onSuccess = vi.fn();
  // The tool releases its page when its scope ends, so the test needs a scope that it can stop.
  const scope = effectScope();
  const tool = scope.run(() => useOrderImport({ importaPedido }, "Pedidos", onSuccess))!;

  await tool.run();
  expect(importaPedido).not.toHaveBeenCalled();
  // A trial reports 2 successes, yet onSuccess must stay silent because nothing was stored.
  tool.options.validateOnly = true;
  await tool.choose([file()]);
  await tool.run();
  expect(onSuccess).not.toHaveBeenCalled();
  expect(tool.content.value).toBe("");

  tool.options.validateOnly = false;
  await tool.choose([file()]);
  // An ordinary refusal drops the file.
  importaPedido.mockRejectedValueOnce(new Error('A planilha não tem a coluna "Número".'));
  await tool.run();
  expect(tool.content.value).toBe("");
  await tool.choose([file()]);
  // Without a response the file stays, so the next run needs no new choice.
  importaPedido.mockRejectedValueOnce(errorRecord("A conexão caiu", { code: "NO_RESPONSE" }));
  await tool.run();
  expect([tool.content.value.includes("Número"), tool.isBusy.value]).toEqual([true, false]);
  await tool.run();
  expect(onSuccess).toHaveBeenCalledOnce();
  expect(useNoticeStore().notices.at(-1)).toMatchObject({
    title: "Importação de Pedidos",
    type: "warning",
    message: "Arquivo importado: 2 importado(s), 1 falha(s).",
  });
  // The trial makes a page, the next send releases it, the two failures make none, and the last
  // send makes the second.
  expect(pages).toEqual(["made", "released", "made"]);
  scope.stop();
  expect(revoked).toHaveBeenCalledTimes(2);
});
