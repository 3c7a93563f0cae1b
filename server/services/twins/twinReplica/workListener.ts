interface WorkListener {
  /** Somebody may have work for this device. */
  onFacts: (twinId: string) => void;
  /** This device may no longer work there. */
  stopTwin: (twinId: string, why: string) => void;
}

let listener: WorkListener | null = null;

/** Says who does what the team asks of this device, until the returned function is called. */
export function setWorkListener(given: WorkListener): () => void {
  listener = given;
  return () => {
    listener = null;
  };
}

export const tellWork = (twinId: string): void => listener?.onFacts(twinId);
export const stopWork = (twinId: string, why: string): void => listener?.stopTwin(twinId, why);
