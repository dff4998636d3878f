import { noteKind } from "./noteKinds";

/** Opens a note on its own screen. */
export async function openDfeDetail(kind: string, id: string): Promise<void> {
  const { NfeService } = await import("./NfeService");
  await new NfeService().router?.push({ path: `/${noteKind(kind).path}`, query: { id } });
}
