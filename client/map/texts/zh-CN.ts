import frame from './frame/zh-CN.ts';
import handOff from './handOff/zh-CN.ts';
import knowledge from './knowledge/zh-CN.ts';
import layers from './layers/zh-CN.ts';
import node from './node/zh-CN.ts';
import sharing from './sharing/zh-CN.ts';
import table from './table/zh-CN.ts';
import team from './team/zh-CN.ts';

/** `map` is what the frame of the map and the panel of a node say, `table` all that is said of its contents. */
export default {
  map: { ...frame, node },
  table: { ...table, ...layers, ...handOff, ...knowledge },
  mapSharing: { ...sharing, ...team },
};
