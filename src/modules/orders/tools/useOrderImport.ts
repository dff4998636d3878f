/*
 * Reads a chosen file into text, sends it with the import options and shows the counts that the
 * server returns. Choosing fills content and fileName, and running does nothing until content is
 * there. An answer, or a failure other than a missing response, empties both and raises round. The
 * HTML report is kept as a blob address, which is released before the next send and when the scope
 * ends.
 */
import { onScopeDispose, reactive, ref, shallowRef, toRef } from "vue";
import type { ImportReportJson } from "#schema/pedido/tools_pb.js";
import { $showMessage } from "@/core/dialogs";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork } from "@/core/dialogs/useWork";
import { writeCsv } from "@/core/format/csv";
import { sanitizeHtml } from "@/core/format/html";
import { decodeText } from "@/core/format/encoding";
import { readFileRows } from "@/core/kit/records/importTable";
import { hasErrorCode } from "@/core/services/errors";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";

const isJson = ({ name }: File) => /\.json$/i.test(name);

/** The file as text; a workbook as the table that it holds. */
async function textOf(file: File): Promise<string> {
  // JSON is sent as it was written, only decoded from its bytes; other files are read as rows and
  // rewritten as CSV.
  if (isJson(file)) return decodeText(new Uint8Array(await file.arrayBuffer()));
  return writeCsv(await readFileRows(file));
}

/** Sends a file of documents, and keeps what the server says about it. */
export function useOrderImport(
  service: Pick<PedidoService, "importaPedido">,
  nomePlural: string,
  onSuccess: () => void,
) {
  const title = `Importação de ${nomePlural}`;
  const options = reactive({
    validateOnly: false,
    importPedido: true,
    updateIfExists: false,
    importCliente: true,
    importVendedor: true,
    importProduto: true,
    importServico: true,
    importFormasPagamento: false,
    importConta: false,
    baixaEstoque: false,
    lancaCaixa: false,
    overwriteExistingFields: false,
  });
  const content = ref("");
  const fileName = ref("");
  const reading = useLoad(title, "notice");
  const work = useWork(title, "notice");
  const report = shallowRef<ImportReportJson>();
  const reportUrl = ref("");
  /** The picker is a new one after each answer. Without an answer the file stays, and a further try finds what became of the first. */
  const round = ref(0);

  function releasePage() {
    // A blob address holds its memory until it is revoked, so it must be released before it is
    // forgotten.
    if (reportUrl.value) URL.revokeObjectURL(reportUrl.value);
    reportUrl.value = "";
  }
  onScopeDispose(releasePage);

  async function choose([file]: File[]) {
    // Emptied before reading, so a file that cannot be read leaves no earlier one to be sent in
    // its place.
    content.value = fileName.value = "";
    reading.drop();
    if (!file) return;
    await reading.run(
      () => textOf(file),
      (text) => {
        content.value = text;
        fileName.value = file.name;
      },
    );
  }

  function forget() {
    content.value = fileName.value = "";
    round.value++;
  }

  async function send() {
    // Remembered before the wait, since the switch may be changed while the server works.
    const isTrial = options.validateOnly;
    report.value = undefined;
    releasePage();
    // The options go out as a copy, so later clicks do not alter a request under way.
    const answer = await service
      .importaPedido(content.value, fileName.value, { ...options })
      .catch((failure: unknown) => {
        if (!hasErrorCode(failure, "NO_RESPONSE")) forget();
        // Thrown on so that work.run sees the failure; the lines below then do not run.
        throw failure;
      });
    // An answer without a report counts as 0 and 0.
    const { success = 0, failed = 0, htmlReport = "" } = (report.value = answer.report ?? {});
    // Sanitise the report: it holds names from the file.
    if (htmlReport)
      reportUrl.value = URL.createObjectURL(new Blob([sanitizeHtml(htmlReport)], { type: "text/html;charset=utf-8" }));
    const prefix = isTrial ? "Conferência, nada foi gravado:" : "Arquivo importado:";
    $showMessage({
      title,
      type: failed > 0 ? "warning" : "success",
      time: 8000,
      message: `${prefix} ${success} importado(s), ${failed} falha(s).`,
    });
    // A real import with 2 stored and 1 failed warns and still calls onSuccess; one with 0 stored
    // does not.
    if (!isTrial && success > 0) onSuccess();
    forget();
  }

  async function run() {
    if (content.value) await work.run(send, { failed: (reason) => `Importação não realizada: ${reason}` });
  }

  return {
    options,
    content,
    fileName,
    isBusy: toRef(work, "isBusy"),
    report,
    reportUrl,
    round,
    choose,
    run,
  };
}
