/** An address as it is typed in the checkout. */
import { onlyNumber } from "@/core/format/text";
import { settings } from "@/core/settings";

export interface Address {
  cep: string;
  endereco: string;
  numero: string;
  bairro: string;
  cidade: string;
  uf: string;
}
export const emptyAddress = (): Address => ({ cep: "", endereco: "", numero: "", bairro: "", cidade: "", uf: "" });

/** Street and city of the typed postcode. */
export async function lookupCep(form: Address): Promise<void> {
  const cep = onlyNumber(form.cep);
  // Anything but eight digits ends here, so a half-typed postcode sends no request.
  if (cep.length !== 8) return;
  try {
    const found = (await (await fetch(settings.cepLookupUrl.replace("{cep}", cep))).json()) as {
      erro?: unknown;
      logradouro?: string;
      bairro?: string;
      localidade?: string;
      uf?: string;
    };
    // Another postcode was typed meanwhile.
    if (found.erro || onlyNumber(form.cep) !== cep) return;
    // Only parts with a value are written: a postcode that covers a whole town comes without a
    // street, and what was typed there remains.
    if (found.logradouro) form.endereco = found.logradouro;
    if (found.bairro) form.bairro = found.bairro;
    if (found.localidade) form.cidade = found.localidade;
    if (found.uf) form.uf = found.uf;
  } catch (failure) {
    // A network error or an unreadable answer is logged and goes no further; the address can still
    // be typed by hand.
    console.error("checkout: erro ao buscar CEP", failure);
  }
}
