import type { ChatResponse } from "#messaging";

import { EngineServiceBase } from "../engine/engine-reference.ts";
import { notBuiltYet } from "../engine/not-built-yet.ts";
import type { SearchParams } from "../store/search-store.ts";

/** Nothing when the same page was asked for again. */
type SearchAnswer = Promise<ChatResponse<unknown> | undefined>;

/** Searches messages, users and groups at the service and keeps the results in the store. */
export class QEPSearch extends EngineServiceBase {
  private static instance: QEPSearch | undefined;

  static getInstance(): QEPSearch {
    return (this.instance ??= new QEPSearch());
  }

  searchCloudMessages(_params: SearchParams): SearchAnswer {
    throw notBuiltYet("QEPSearch.searchCloudMessages");
  }

  searchCloudUsers(_params: SearchParams): SearchAnswer {
    throw notBuiltYet("QEPSearch.searchCloudUsers");
  }

  searchCloudGroups(_params: SearchParams): SearchAnswer {
    throw notBuiltYet("QEPSearch.searchCloudGroups");
  }
}
