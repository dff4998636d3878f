/** Whether the user says yes: `if (await agrees($confirm("Excluir o relatório?", "Excluir relatório")))`. */
export const agrees = (question: Promise<unknown>): Promise<boolean> =>
  question.then(
    (answer) => answer === "confirm",
    () => false,
  );
