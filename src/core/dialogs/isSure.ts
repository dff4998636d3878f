import { $confirm } from "./index";

/** Asks a question with one way on, and tells whether the user takes it: `if (!(await isSure("Excluir?", "Canal"))) return;` */
export const isSure = (...question: Parameters<typeof $confirm>): Promise<boolean> =>
  $confirm(...question).then(
    () => true,
    () => false,
  );
