import { settings } from "@/core/settings";
import { httpClient, serverUrl } from "@/core/services/http";

/** What an activity's code stands for; nothing where nobody knows it. Rejects when no answer comes. */
export async function lookupCnae(codigo: string): Promise<string> {
  const address = settings.cnaeLookupUrl.replace("{cnae}", encodeURIComponent(codigo));
  const { data } = await httpClient.get(address.startsWith("/") ? serverUrl(address) : address, { timeout: 15_000 });
  const [found] = Array.isArray(data) ? data : [data];
  return found?.descricao ?? "";
}
