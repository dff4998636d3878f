import { settings } from "@/core/settings";
import { onlyNumber } from "@/core/format/text";
import { httpClient, serverUrl } from "@/core/services/http";

/** The address members of a record; organisations, persons and documents share these names. */
export interface AddressRecord {
  endCep?: string;
  endEndereco?: string;
  endNumero?: string;
  /** Records that have it, even empty, show a field for it. */
  endComplemento?: string;
  endBairro?: string;
  endCidade?: string;
  endCidadeCodigo?: string;
  endUf?: string;
}

/** The address of a postal code; nothing when the service doesn't know it. Rejects when it gives no answer. */
export async function lookupCep(cep: string): Promise<AddressRecord | undefined> {
  const address = settings.cepLookupUrl.replace("{cep}", onlyNumber(cep));
  const { data } = await httpClient.get(address.startsWith("/") ? serverUrl(address) : address, { timeout: 15_000 });
  if (!data || data.erro) return undefined;
  return {
    endEndereco: data.logradouro ?? "",
    endBairro: data.bairro ?? "",
    endCidade: data.localidade ?? "",
    endCidadeCodigo: String(data.ibge ?? ""),
    endUf: data.uf ?? "",
  };
}

/** Writes an address found into a record. What a person typed stays; what an earlier postal code brought goes. */
export function fillAddress(record: AddressRecord, found: AddressRecord, earlier: AddressRecord = {}): void {
  const isOpen = (member: keyof AddressRecord) => !record[member] || record[member] === earlier[member];
  const { endEndereco, endBairro, ...city } = found;
  if (isOpen("endEndereco")) record.endEndereco = endEndereco;
  if (isOpen("endBairro")) record.endBairro = endBairro;
  // State, city and its code belong together.
  if (isOpen("endCidade") && isOpen("endUf")) Object.assign(record, city);
}
