/*
 * Places accounts in a tree and words the question asked before one is moved.
 * `montaArvorePlanoContas` writes its results into the given objects and sorts the given array
 * itself. `moveQuestion` reads those results, so its accounts must have gone through the tree
 * building first.
 */
import type { PlanoContaJson } from "#schema/planocontas/plano_contas_pb.js";
import { byCode } from "./shared/incomeStatement";

export interface ChartAccount extends PlanoContaJson {
  paiArvore?: string;
  nivel?: number;
  grupo?: boolean;
  analiticas?: number;
}

/** Sets each account's place in the tree, and sorts the list by code. */
export function montaArvorePlanoContas(accounts: ChartAccount[]): ChartAccount[] {
  const ids = new Set(accounts.map(({ id }) => id));
  const children = new Map<string, ChartAccount[]>();
  for (const account of accounts) {
    const { parentId = "", codigo = "" } = account;
    // A parent that isn't in the list, as in a search result, leaves the account at the root
    // instead of out of reach.
    account.paiArvore = parentId && ids.has(parentId) ? parentId : "";
    // Counted from the code and not from the parents: "1.1.2" gives 2, a missing code 0.
    account.nivel = codigo.split(".").length - 1;
    children.set(account.paiArvore, [...(children.get(account.paiArvore) ?? []), account]);
  }
  // Counts the accounts at the ends of the branches. `seen` stops the walk where parents form a
  // circle, which would otherwise never end.
  const leaves = (account: ChartAccount, seen: Set<ChartAccount>): number => {
    if (seen.has(account)) return 0;
    seen.add(account);
    const own = children.get(account.id!) ?? [];
    return own.length ? own.reduce((count, child) => count + leaves(child, seen), 0) : 1;
  };
  // Needs a second pass, as `children` is complete only after the first.
  for (const account of accounts) {
    account.grupo = children.has(account.id!);
    account.analiticas = account.grupo ? leaves(account, new Set()) : 0;
  }
  return accounts.sort(byCode);
}

const nameOf = ({ codigo, nome }: ChartAccount) => `${codigo} ${nome}`;

/** What the user is asked before an account moves; nothing where it is in its place already. */
export function moveQuestion(
  accounts: readonly ChartAccount[],
  conta: ChartAccount,
  pai?: ChartAccount,
  depoisDe?: ChartAccount,
): string | undefined {
  const isSame = conta.paiArvore === (pai?.id ?? "");
  if (isSame) {
    // The sibling right before the account: the last of those with a lower code. `filter` makes a
    // new array, so sorting leaves the caller's list as it was.
    const before = accounts
      .filter((other) => other !== conta && other.paiArvore === conta.paiArvore && byCode(other, conta) < 0)
      .sort(byCode)
      .at(-1);
    // Two missing accounts also compare equal, so putting the first account first asks nothing.
    if ((before?.id ?? "") === (depoisDe?.id ?? "")) return undefined;
  }
  const destination = pai ? `para dentro de ${nameOf(pai)}` : "para o primeiro nível";
  const position = depoisDe ? `logo depois de ${nameOf(depoisDe)}` : "como a primeira";
  const place = isSame ? (depoisDe ? `para ${position}` : "para o começo do grupo") : `${destination}, ${position}`;
  // An account that gets its first child becomes a group, and `PlanoContaService` leaves groups
  // out when it picks accounts for postings.
  const grouping =
    pai && !pai.grupo ? ` ${pai.nome} passa a agrupar contas e não poderá mais ser escolhida nos lançamentos.` : "";
  return `Mover ${nameOf(conta)} ${place}? As contas do grupo trocam de código para seguir a nova ordem, e as contas abaixo de cada uma acompanham.${grouping}`;
}
