/** What the checkout's forms ask for; each field has one message at most. */
import { isValidCnpj, isValidCpf, onlyCpfCnpj, onlyNumber } from "@/core/format/text";
import type { Address } from "./address";
import { isValidEmail } from "./favoritesStore";

export type Group = "name" | "document" | "email" | "phone" | "address";
export type Faults = Record<string, string>;

const isBlank = (text?: string) => !text?.trim();

function addressFaults({ cep, endereco, numero, bairro, cidade, uf }: Address): Faults {
  return filled({
    cep: onlyNumber(cep).length === 8 ? "" : "CEP inválido",
    endereco: isBlank(endereco) ? "Endereço é obrigatório" : "",
    numero: isBlank(numero) ? "Número é obrigatório" : "",
    bairro: isBlank(bairro) ? "Bairro é obrigatório" : "",
    cidade: isBlank(cidade) ? "Cidade é obrigatória" : "",
    uf: isBlank(uf) ? "UF é obrigatória" : "",
  });
}

const filled = (faults: Faults): Faults => Object.fromEntries(Object.entries(faults).filter(([, text]) => text));

function documentFault(text: string): string {
  if (isBlank(text)) return "CPF/CNPJ é obrigatório";
  const document = onlyCpfCnpj(text);
  if (document.length !== 11 && document.length !== 14) return "Informe um CPF (11 dígitos) ou CNPJ (14 dígitos)";
  return (document.length === 11 ? isValidCpf(document) : isValidCnpj(document)) ? "" : "CPF/CNPJ inválido";
}

interface Customer {
  nome: string;
  cpfCnpj: string;
  email: string;
  telefone: string;
}

export function customerFaults(
  { nome, cpfCnpj, email, telefone }: Customer,
  address: Address,
  groups: readonly Group[],
): Faults {
  const asks = (group: Group) => groups.includes(group);
  return {
    ...filled({
      nome: asks("name") && isBlank(nome) ? "Nome é obrigatório" : "",
      cpfCnpj: asks("document") ? documentFault(cpfCnpj) : "",
      email: !asks("email")
        ? ""
        : isBlank(email)
          ? "E-mail é obrigatório"
          : isValidEmail(email)
            ? ""
            : "Informe um e-mail válido",
      telefone: asks("phone") && isBlank(telefone) ? "Telefone é obrigatório" : "",
    }),
    ...(asks("address") ? addressFaults(address) : {}),
  };
}

interface Delivery {
  selectedType: string;
  sameAsBilling: boolean;
}

export function deliveryFaults({ selectedType, sameAsBilling }: Delivery, address: Address): Faults {
  if (!selectedType) return { type: "Selecione o tipo de entrega" };
  return selectedType === "delivery" && !sameAsBilling ? addressFaults(address) : {};
}
