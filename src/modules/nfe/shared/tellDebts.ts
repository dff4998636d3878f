import { $showMessage } from "@/core/dialogs";

const READING = 8_000;

/** Tells what a note has changed in what the customer owes, after the page's own message. */
export const tellDebts = (message: string): void =>
  void (
    message && setTimeout(() => $showMessage({ title: "O que o cliente deve", type: "info", message, time: READING }))
  );
