/** What the user reads before he deletes a connection. */
import { filterService } from "@/core/filters/FilterService";
import { countText } from "@/core/format/numbers";

/** How many messages wait for the account in its queue: they never leave once it is deleted. Unknown counts as none. */
async function waitingFor(integrationId: string): Promise<number> {
  const conditions = [
    { fieldName: "integrationId", value: integrationId },
    { fieldName: "status", value: "STATUS_PENDING" },
  ];
  const facets = await filterService.fetchFacets({ module: "message", filter: { conditions } }).catch(() => undefined);
  return Number(facets?.filteredTotal ?? 0);
}

export async function deletionText(integrationId: string, name: string): Promise<string> {
  const text = `Excluir a conexão "${name}"? O que usa esta conta deixa de funcionar na hora.`;
  const count = await waitingFor(integrationId);
  if (!count) return text;
  const waiting = countText(count, "mensagem espera", "mensagens esperam");
  return `${text} ${waiting} na fila desta conta e não ${count === 1 ? "sai" : "saem"} mais. Para só pausar o envio, inative a conexão.`;
}
