/*
 * Has the server export titles as a job and delivers the file while the user goes on working.
 * startExport subscribes to realtime events first, then starts the job, and leaves the rest to
 * follow, which it does not await. That loop asks for the file, and between two tries sleeps until
 * an event, a reconnection or the timer wakes it. The subscription and the loop share the list of
 * events and the notice callback: one fills and calls them, the other reads and replaces them.
 */
import type { ExportRequestJson } from "#schema/contas/operations_pb.js";
import { $alert, $showMessage } from "@/core/dialogs";
import { downloadFile } from "@/core/format/files";
import { subscribeRealtime } from "@/core/realtime";
import { getErrorMessage, hasErrorCode } from "@/core/services/errors";
import type { ContaService } from "@/modules/titles/shared/ContaService";
import { titleKinds } from "@/modules/titles/shared/kinds";

interface JobEvent {
  job_id?: string;
  file_name?: string;
  total?: number;
  message?: string;
}

/** Interval of polling, since an event may be missed while the connection is lost. */
const POLL_MS = 4000;
/** The file is asked for so often while the connection is lost. */
const LOST_TRIES = 30;
const TITLE = "Exportação de contas";

/** The file once it is there. */
async function fetchFile(service: ContaService, id: string): Promise<Blob | undefined> {
  const file = (await service.call(
    { verb: "GET", path: `/contas/export/${id}` },
    {},
    { responseType: "blob" },
  )) as Blob;
  // With a blob response a JSON answer arrives as a Blob too, so type and size tell the two apart:
  // JSON under 100 bytes means that there is no file yet, anything else is the file.
  return file.type.startsWith("application/json") && file.size < 100 ? undefined : file;
}

/** Starts the job and comes back at once; the file arrives by itself, whatever screen is open then. */
export async function startExport(service: ContaService, request: ExportRequestJson): Promise<void> {
  // A short job may end before its own start is answered, and colleagues export as well.
  const events: [name: string, event: JobEvent][] = [];
  // Does nothing until the loop first sleeps; events that come earlier are kept in the list, where
  // the loop looks them up.
  let notice = () => {};
  const release = subscribeRealtime("job-export", {
    onMessage: (event: JobEvent, name) => {
      events.push([name, event]);
      notice();
    },
    onReconnect: () => notice(),
  });
  let id = "";
  try {
    // The job's id is the last segment of the path: "/a/b/42" gives "42".
    id = (await service.exporta(request)).sseUrl?.split("/").at(-1) ?? "";
  } catch (error) {
    // When the start fails, follow never runs, and its finally cannot end the subscription.
    release();
    throw error;
  }
  $showMessage("O arquivo está sendo feito. Você pode continuar trabalhando.", TITLE, "info");
  // Nobody awaits this promise; follow catches its own errors and shows them in an alert.
  void follow();

  async function follow() {
    let lost = 0;
    const fetched = () =>
      fetchFile(service, id).catch((failure: unknown) => {
        // A lost connection alone is forgiven, and 30 times over the whole job, not in a row: the
        // 31st loss is thrown, as is any other error at once.
        if (!hasErrorCode(failure, "NO_RESPONSE") || ++lost > LOST_TRIES) throw failure;
        return undefined;
      });
    const own = (wanted: string) => events.find(([name, event]) => name === wanted && event.job_id === id)?.[1];
    try {
      for (;;) {
        // Looked up before the file is asked for, so that a failed job ends the loop instead of
        // being polled on.
        const failed = own("failed");
        if (failed) throw new Error(failed.message);
        // The event gives just the name and the total. The file itself ends the loop, so after a
        // missed event the export still succeeds, under the name built below.
        const done = own("done");
        const file = await fetched();
        if (file) {
          const name =
            done?.file_name ||
            `${titleKinds[service.tipo].plural.toLowerCase().replaceAll(" ", "-")}-${new Date().toLocaleDateString("sv")}.${request.format}`;
          downloadFile(file, name);
          const total = done?.total
            ? `${done.total.toLocaleString("pt-BR")} contas no arquivo.`
            : "O arquivo está pronto.";
          $showMessage({
            title: TITLE,
            message: total,
            type: "success",
            action: { text: "Baixar de novo", run: () => downloadFile(file, name) },
          });
          return;
        }
        await new Promise<void>((resolve) => {
          const timer = setTimeout(resolve, POLL_MS);
          notice = () => {
            const [name, event] = events.at(-1) ?? ["", {}];
            // Progress and the events of other jobs let the loop sleep on. A reconnection judges
            // the latest event again, and with no event so far it wakes the loop; in the other
            // cases the timer still does.
            if (name === "progress" || (event.job_id && event.job_id !== id)) return;
            clearTimeout(timer);
            resolve();
          };
        });
      }
    } catch (error) {
      void $alert({ title: TITLE, text: getErrorMessage(error, "A exportação falhou."), icon: "error" });
    } finally {
      release();
    }
  }
}
