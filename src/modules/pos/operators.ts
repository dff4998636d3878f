import { keepOperators, type Operator, readOperators } from "@/core/session/operators";
import { startSession } from "@/core/session/signIn";
import { stepAside } from "@/core/session/stepAside";
import { useAppStore } from "@/core/stores/app";
import { UserService } from "@/modules/identity/shared/UserService";

/** The others who may go on at this till. Who has left, or was sent away, is forgotten here too. */
export async function askOperators(): Promise<Operator[]> {
  const { userId } = useAppStore().infoLogin;
  const held = readOperators();
  if (!held.some((operator) => operator.userId !== userId)) return [];
  const sessions = held.map(({ userId: id, sessionId, loginAt }) => ({
    userId: id,
    sessionId,
    loginAt,
    registrada: true,
  }));
  const verdicts = await new UserService().confereSessoesDoTerminal(sessions);
  const open = new Set(verdicts.filter(({ vigente }) => vigente).map(({ sessionId }) => sessionId));
  // Somebody may have signed in meanwhile, in another window.
  keepOperators(
    readOperators().filter(({ sessionId }) => open.has(sessionId) || !held.some((one) => one.sessionId === sessionId)),
  );
  return held.filter((operator) => operator.userId !== userId && open.has(operator.sessionId));
}

/** Goes on as the one who types his code, with nothing of the one before left in the page. */
export async function goOnAs({ userId, sessionId }: Operator, code: string): Promise<void> {
  const answer = await new UserService().changeOperator(userId, sessionId, code);
  const org = useAppStore().currentOrg.id;
  stepAside();
  startSession(answer, org);
  location.reload();
}
