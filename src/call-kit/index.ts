/** The call screens and the call service behind them. */
export {};
