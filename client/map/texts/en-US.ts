import frame from './frame/en-US.ts';
import handOff from './handOff/en-US.ts';
import knowledge from './knowledge/en-US.ts';
import layers from './layers/en-US.ts';
import node from './node/en-US.ts';
import sharing from './sharing/en-US.ts';
import table from './table/en-US.ts';
import team from './team/en-US.ts';

/** `map` is what the frame of the map and the panel of a node say, `table` all that is said of its contents. */
export default {
  map: { ...frame, node },
  table: { ...table, ...layers, ...handOff, ...knowledge },
  mapSharing: { ...sharing, ...team },
};
