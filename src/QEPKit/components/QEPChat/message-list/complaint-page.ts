/** Where users report others. An installation that has such a page sets its address; without one nothing is offered. */
export const complaintPage = { address: "" };
