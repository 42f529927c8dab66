/** How long the parts of a request took, in whole milliseconds. */
export interface RequestTiming {
  totalCost: number;
  /** In the page, before anything was looked up. */
  local: number;
  redirect: number;
  httpCache: number;
  dns: number;
  tcp: number;
  tls: number;
  request: number;
  response: number;
}

/** Of a server that doesn't tell other websites its times, only the whole is known. */
export function describeTiming(timing: PerformanceResourceTiming): RequestTiming {
  const { startTime, redirectStart, redirectEnd, fetchStart, responseStart, responseEnd } = timing;
  // Zero on a connection without TLS.
  const tlsStart = timing.secureConnectionStart || timing.connectEnd;
  const span = (from: number, to: number) => Math.max(0, Math.round(to - from));
  return {
    totalCost: Math.round(timing.duration),
    local: span(startTime, timing.domainLookupStart),
    redirect: redirectStart ? span(redirectStart, redirectEnd) : 0,
    httpCache: fetchStart ? span(fetchStart, timing.domainLookupStart) : 0,
    dns: span(timing.domainLookupStart, timing.domainLookupEnd),
    tcp: span(timing.connectStart, tlsStart),
    tls: tlsStart ? span(tlsStart, timing.requestStart) : 0,
    request: span(timing.requestStart, responseStart),
    response: span(responseStart || startTime, responseEnd),
  };
}
