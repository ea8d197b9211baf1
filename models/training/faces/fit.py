"""The training that the two small networks share, on crops made as it runs."""
import sys
import time

import numpy as np
import torch
from torch.utils.data import DataLoader

from nets import Average, Net, keep_memory


def fit(graph, crops, loss_of, test):
    """Trains as the command line says: <checkpoint out> <minutes> [start checkpoint]

    graph() describes the network, crops() is an endless set of inputs and targets,
    loss_of(outputs, targets) the loss, test(net) a line about held-out photographs.
    """
    keep_memory()
    out, minutes = sys.argv[1], float(sys.argv[2])
    torch.set_num_threads(1)
    net, rate = Net(graph()), 4e-3
    if len(sys.argv) > 3:
        net.load_state_dict(torch.load(sys.argv[3]))
        rate = 2e-3
    opt = torch.optim.AdamW(net.parameters(), rate, weight_decay=1e-3)
    average, start, total = Average(net, 0.999), time.time(), 0.0
    for step, (x, t) in enumerate(DataLoader(crops(), 128, num_workers=1, prefetch_factor=8)):
        done = (time.time() - start) / (60 * minutes)
        if done >= 1:
            break
        for g in opt.param_groups:
            g["lr"] = rate * min(1, (step + 1) / 300) * (0.005 + 0.995 * (1 + np.cos(np.pi * done)) / 2)
        loss = loss_of(net(x)[0].flatten(1), t)
        opt.zero_grad()
        loss.backward()
        opt.step()
        average.update(net)
        total += float(loss)
        if step % 1000 == 999:
            copy = Net(graph())
            copy.load_state_dict(average.state)
            print(f"{step + 1} {60 * minutes * done:.0f}s loss {total / 1000:.3f} {test(copy)}", flush=True)
            torch.save(average.state, out)
            total = 0.0
    torch.save(average.state, out)
