import { createAbsentPorts, type Ports } from '@orvik/shared/ports/ports';

/** The one record of subsystems that the rest of the application reaches through interfaces. */
export function createPorts(): Ports {
  return createAbsentPorts();
}
